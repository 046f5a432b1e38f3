import { richFormatted } from './rich-text';
import type * as td from './td';

const DEEPEST = 32;

/** The blocks inside this one. */
export function childBlocks(block: td.PageBlock): readonly td.PageBlock[] {
  switch (block['@type']) {
    case 'pageBlockList':
      return block.items.flatMap(({ blocks }) => blocks);
    case 'pageBlockBlockQuote':
    case 'pageBlockDetails':
    case 'pageBlockCollage':
    case 'pageBlockSlideshow':
    case 'pageBlockEmbeddedPost':
      return block.blocks;
    case 'pageBlockCover':
      return [block.cover];
    default:
      return [];
  }
}

/** Yields every block, each before the blocks inside it. */
export function* walkBlocks(blocks: readonly td.PageBlock[], level = 0): Generator<td.PageBlock, void> {
  for (const block of blocks) {
    yield block;
    if (level < DEEPEST) yield* walkBlocks(childBlocks(block), level + 1);
  }
}

export function blockText(block: td.PageBlock): td.RichText | undefined {
  switch (block['@type']) {
    case 'pageBlockTitle':
      return block.title;
    case 'pageBlockSubtitle':
      return block.subtitle;
    case 'pageBlockHeader':
    case 'pageBlockDetails':
      return block.header;
    case 'pageBlockSubheader':
      return block.subheader;
    case 'pageBlockKicker':
      return block.kicker;
    case 'pageBlockFooter':
      return block.footer;
    case 'pageBlockSectionHeading':
    case 'pageBlockParagraph':
    case 'pageBlockPreformatted':
    case 'pageBlockExpandableBlockQuote':
    case 'pageBlockPullQuote':
      return block.text;
    default:
      return undefined;
  }
}

const MEDIA = {
  pageBlockPhoto: 'photo',
  pageBlockVideo: 'video',
  pageBlockAnimation: 'gif',
  pageBlockAudio: 'audio',
  pageBlockDocument: 'file',
  pageBlockVoiceNote: 'voice',
  pageBlockMap: 'location',
} as const;
export type BlockMedia = (typeof MEDIA)[keyof typeof MEDIA];

/** Converts a formatted text to one line. */
export type Words = (text: td.formattedText) => string;

/** The preview of a long post: its first text and its first kind of media. */
export function richPreview(blocks: readonly td.PageBlock[], words: Words): { text: string; media: BlockMedia | null } {
  let text = '';
  let media: BlockMedia | null = null;
  for (const block of walkBlocks(blocks)) {
    text ||= words(richFormatted(blockText(block)));
    media ??= (MEDIA as Partial<Record<string, BlockMedia>>)[block['@type']] ?? null;
    if (text && media) break;
  }
  return { text, media };
}
