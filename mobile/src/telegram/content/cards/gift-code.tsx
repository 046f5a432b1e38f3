import { t } from '../../../i18n';
import { accountNames } from '../../../tg-core';
import { Text } from '../../../ui/kit';
import { CODE_FONT } from '../../../ui/message-text';
import { useTheme } from '../../../ui/theme';
import { OpenInTelegramButton } from '../open-in-telegram';
import type { PropsOf } from '../props';
import { Card, CardHead, Line, CardText } from './card';
import { PrizeSticker } from './giveaway';

export function GiftCodeContent({ account, message, content, onLink }: PropsOf<'messagePremiumGiftCode'>) {
  const { text, panel2 } = useTheme();
  const { creator_id: creator, month_count: months, day_count: days } = content;
  const name = creator && accountNames(account)(creator);
  return (
    <Card>
      <PrizeSticker account={account} sticker={content.sticker} />
      <CardHead icon="star">{t('tg_gift_code')}</CardHead>
      <Line>{months > 0 ? t('tg_gift_code_months', { count: months }) : t('tg_gift_code_days', { count: days })}</Line>
      {name && <Line muted>{t('tg_gift_code_from', { name })}</Line>}
      {content.is_unclaimed && <Line muted>{t('tg_gift_code_unclaimed')}</Line>}
      <CardText text={content.text} account={account} onLink={onLink} />
      <Text
        style={{
          padding: '4px 8px',
          borderRadius: 6,
          backgroundColor: panel2,
          color: text,
          fontFamily: CODE_FONT,
          fontSize: 13,
          userSelect: 'text',
          cursor: 'text',
        }}
      >
        {content.code}
      </Text>
      <OpenInTelegramButton account={account} message={message} title={t('tg_gift_code_open')} />
    </Card>
  );
}
