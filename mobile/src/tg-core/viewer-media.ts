import { walkBlocks } from './page-blocks';
import type * as td from './td';

/** A photo or video that the media viewer can show. */
export type TgViewerMedia = { photo: td.photo } | { video: td.file };

function blockMedia(block: td.PageBlock): TgViewerMedia | null {
  switch (block['@type']) {
    case 'pageBlockPhoto':
      return block.photo ? { photo: block.photo } : null;
    case 'pageBlockVideo':
      return block.video ? { video: block.video.video } : null;
    case 'pageBlockAnimation':
      return block.animation ? { video: block.animation.animation } : null;
    default:
      return null;
  }
}

/** The media of a long post. The views identify them by their index in this list. */
export const richViewerMedia = (blocks: readonly td.PageBlock[]): { block: td.PageBlock; media: TgViewerMedia }[] =>
  Array.from(walkBlocks(blocks)).flatMap((block) => {
    const media = blockMedia(block);
    return media ? [{ block, media }] : [];
  });

function paidMedia(media: td.PaidMedia | undefined): TgViewerMedia | null {
  if (media?.['@type'] === 'paidMediaPhoto') return { photo: media.photo };
  return media?.['@type'] === 'paidMediaVideo' ? { video: media.video.video } : null;
}

/** Returns the message's photo or video with this index, or null. */
export function viewerMedia(content: td.MessageContent | null | undefined, index = 0): TgViewerMedia | null {
  switch (content?.['@type']) {
    case 'messagePhoto':
      return { photo: content.photo };
    case 'messageVideo':
      return { video: content.video.video };
    case 'messageAnimation':
      return { video: content.animation.animation };
    case 'messageRichMessage':
      return richViewerMedia(content.message.blocks)[index]?.media ?? null;
    case 'messagePaidMedia':
      return paidMedia(content.media[index]);
    case 'messageInvoice':
      return paidMedia(content.paid_media);
    case 'messageGame':
      return content.game.animation ? { video: content.game.animation.animation } : { photo: content.game.photo };
    default:
      return null;
  }
}
