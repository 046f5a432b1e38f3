import { t } from '../../../i18n';
import { money } from '../../../tg-core';
import { Text } from '../../../ui/kit';
import { useTheme } from '../../../ui/theme';
import { OpenInTelegramButton } from '../open-in-telegram';
import { openViewer } from '../open-viewer';
import { PhotoView } from '../photo-view';
import type { PropsOf } from '../props';
import { Card, CardHead, Line, CardText } from './card';
import { PaidMediaItem } from './paid-media';

export function InvoiceContent({ account, message, content, onLink }: PropsOf<'messageInvoice'>) {
  const { accentText } = useTheme();
  const { product_info: product, paid_media: paid } = content;
  const price = money(content.currency, content.total_amount);
  return (
    <Card>
      {product.photo && <PhotoView account={account} photo={product.photo} spoiler={false} />}
      {paid && <PaidMediaItem account={account} message={message} item={paid} label={price} onOpen={() => openViewer(account, message)} />}
      <CardHead icon="file-text">{product.title}</CardHead>
      <CardText text={product.description} account={account} onLink={onLink} />
      <CardText text={content.paid_media_caption} account={account} onLink={onLink} />
      <Text style={{ color: accentText, fontSize: 17, fontWeight: 700 }}>{price}</Text>
      {content.is_test && <Line muted>{t('tg_invoice_test')}</Line>}
      {content.receipt_message_id ? (
        <Line muted>{t('tg_invoice_paid')}</Line>
      ) : (
        <OpenInTelegramButton account={account} message={message} title={t('tg_invoice_pay')} />
      )}
    </Card>
  );
}
