import { useLocale } from '../../i18n/use-locale';
import { contentKind, messagePreview, previewText, type td } from '../../tg-core';
import { Text } from '../../ui/kit';
import { useTheme } from '../../ui/theme';
import { TYPE } from '../../ui/tokens';
import { ContentBoundary } from './content-boundary';
import { MediaContent } from './media-content';
import type { ContentProps } from './props';
import { ServiceContent } from './service-content';
import { StickerContent } from './sticker-content';
import { UnsupportedContent } from './unsupported-content';

/** Whatever a message holds beside its text. */
export const MessageContent = (props: ContentProps) => (
  <ContentBoundary
    message={props.message}
    part="content"
    fallback={<UnsupportedContent account={props.account} message={props.message} failed />}
  >
    <Dispatch {...props} />
  </ContentBoundary>
);

function Dispatch({ account, message }: ContentProps) {
  useLocale();
  switch (contentKind(message.content['@type'])) {
    case 'text':
      return null;
    case 'media':
      return <MediaContent account={account} message={message} />;
    case 'sticker':
      return <StickerContent account={account} message={message} />;
    case 'service':
      return <ServiceContent account={account} message={message} />;
    case 'unsupported':
      return <UnsupportedContent account={account} message={message} />;
    default:
      return <InOneLine message={message} />;
  }
}

const nobody = () => '';

/** What has no view of its own yet. */
function InOneLine({ message }: { message: td.message }) {
  const preview = messagePreview(message, { group: false, senderName: nobody });
  return <Text style={{ color: useTheme().muted, fontSize: TYPE.message }}>{previewText({ ...preview, outgoing: false })}</Text>;
}
