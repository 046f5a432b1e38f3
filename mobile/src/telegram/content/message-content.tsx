import { useLocale } from '../../i18n/use-locale';
import { contentKind } from '../../tg-core';
import { CallContent, GroupCallContent } from './cards/call-lines';
import { ChecklistContent } from './cards/checklist';
import { GameContent } from './cards/game';
import { GiftCodeContent } from './cards/gift-code';
import { GiveawayContent, GiveawayWinnersContent } from './cards/giveaway';
import { InvoiceContent } from './cards/invoice';
import { LinkPreviewCard } from './cards/link-preview-card';
import { PaidMediaContent } from './cards/paid-media';
import { StakeDiceContent } from './cards/stake-dice';
import { ContentBoundary } from './content-boundary';
import { MediaContent } from './media-content';
import { PollContent } from './poll/poll-content';
import type { ContentProps } from './props';
import { RichMessageContent } from './rich/rich-message-content';
import { ServiceContent } from './service-content';
import { StickerContent } from './sticker-content';
import { StoryContent } from './story-content';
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

function Dispatch(props: ContentProps) {
  useLocale();
  const { account, message } = props;
  const { content } = message;
  switch (content['@type']) {
    case 'messageText':
      return content.link_preview ? <LinkPreviewCard preview={content.link_preview} /> : null;
    case 'messagePoll':
      return <PollContent {...props} content={content} />;
    case 'messageRichMessage':
      return <RichMessageContent {...props} content={content} />;
    case 'messageCall':
      return <CallContent {...props} content={content} />;
    case 'messageGroupCall':
      return <GroupCallContent {...props} content={content} />;
    case 'messagePaidMedia':
      return <PaidMediaContent {...props} content={content} />;
    case 'messageGame':
      return <GameContent {...props} content={content} />;
    case 'messageChecklist':
      return <ChecklistContent {...props} content={content} />;
    case 'messageInvoice':
      return <InvoiceContent {...props} content={content} />;
    case 'messageGiveaway':
      return <GiveawayContent {...props} content={content} />;
    case 'messageGiveawayWinners':
      return <GiveawayWinnersContent {...props} content={content} />;
    case 'messagePremiumGiftCode':
      return <GiftCodeContent {...props} content={content} />;
    case 'messageStory':
      return <StoryContent {...props} content={content} />;
    case 'messageStakeDice':
      return <StakeDiceContent {...props} content={content} />;
  }
  switch (contentKind(content['@type'])) {
    case 'media':
      return <MediaContent account={account} message={message} />;
    case 'sticker':
      return <StickerContent account={account} message={message} />;
    case 'service':
      return <ServiceContent account={account} message={message} />;
    default:
      return <UnsupportedContent account={account} message={message} />;
  }
}
