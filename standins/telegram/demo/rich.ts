/*
 * Composes a long illustrated post out of TDLib page blocks, once as its opening and once in full.
 * The small helpers at the top wrap plain strings in the rich text objects that TDLib expects and
 * fill in the fields that are nearly always the same. The two exported builders nest those helpers
 * and return a flat list of blocks in reading order. The world is passed along because the makers
 * of photos, videos and other media need it; the texts themselves don't depend on it.
 */
import type * as td from '../../../mobile/src/tg-core/td';
import { animationOf, audioOf, documentOf, photoOf, videoOf, voiceContent } from '../contents';
import { make } from '../records';
import type { World } from '../world';
import { idOf } from './script';

/**
 * The innermost form of all text here. TDLib has no bare strings where rich text is expected, so
 * even a single word goes through this.
 */
export const plain = (text: string): td.RichText => make('richTextPlain', { text });
/**
 * Joins the pieces as they are, with nothing between them. Spaces and commas around a bold word or
 * a link have to be part of the neighbouring strings.
 */
const mixed = (...texts: td.RichText[]): td.RichText => make('richTexts', { texts });
/**
 * The credit key is left out altogether when there is no credit, rather than being set to
 * undefined.
 */
const caption = (text: string, credit?: string) =>
  make('pageBlockCaption', { text: plain(text), ...(credit && { credit: plain(credit) }) });
/**
 * Takes strings and finished rich text in any mixture, and wraps only the strings. The result is a
 * richTexts object even for one string, so paragraph('Hello') holds a list with a single
 * richTextPlain in it. Code that reads these paragraphs has to go one level down to find the
 * words.
 */
const paragraph = (...texts: (string | td.RichText)[]): td.PageBlock =>
  make('pageBlockParagraph', { text: mixed(...texts.map((text) => (typeof text === 'string' ? plain(text) : text))) });
/**
 * The box has three states. Undefined means an ordinary item and adds no checkbox fields, false
 * means an empty box and true a ticked one, which is why it is compared with undefined instead of
 * being tested for truth. Blocks given as inside follow the item's own paragraph; that is how a
 * list is nested in another. An item with nested blocks but no checkbox must pass undefined
 * explicitly to reach them.
 */
const item = (label: string, text: string, box?: boolean, ...inside: td.PageBlock[]) =>
  make('pageBlockListItem', {
    label,
    blocks: [paragraph(text), ...inside],
    ...(box !== undefined && { has_checkbox: true, is_checked: box }),
  });
/**
 * By default a cell covers one column and one row and is aligned left. Whatever is in more comes
 * last and replaces those defaults, so a header, a wider cell or another alignment needs only the
 * fields that differ.
 */
const cell = (text: string, more: Partial<td.pageBlockTableCell> = {}) =>
  make('pageBlockTableCell', { text: plain(text), colspan: 1, rowspan: 1, align: make('pageBlockHorizontalAlignmentLeft'), ...more });
/**
 * The scene's type is read off the second parameter of photoOf, so it follows that function
 * without an import of its own. The rest tuple is there to name the three arguments after world
 * and their types in one place. The words become the caption, which is present even when they are
 * empty.
 */
const photo = (world: World, ...[scene, seed, words]: [Parameters<typeof photoOf>[1], number, string]) =>
  make('pageBlockPhoto', { photo: photoOf(world, scene, seed), caption: caption(words) });

/** The beginning of a long post. TDLib sends only this part until the full post is requested. */
export function canalWalk(world: World): td.PageBlock[] {
  // Makes new blocks on each call, so a caller may change its list without touching another post.
  // The cover holds a complete photo block, not just a photo. The publishing date is fixed and
  // doesn't move with now, unlike the dates of most demo messages. The photo seeds of this post
  // run from 31 here to 36 in everyBlock, so a new photo should take a seed outside that range to
  // get a picture of its own.
  return [
    make('pageBlockKicker', { kicker: plain('Slow Sundays') }),
    make('pageBlockTitle', { title: plain('Along the canal, with nowhere to be') }),
    make('pageBlockSubtitle', { subtitle: plain('Nine kilometres, three locks, one heron with opinions') }),
    make('pageBlockAuthorDate', { author: plain('Luca Ferrante'), publish_date: 1_789_200_000 }),
    make('pageBlockCover', { cover: photo(world, 'harbour', 31, 'The basin before the shops open') }),
    paragraph(
      'Start at ',
      make('richTextBold', { text: plain('Granary Wharf') }),
      ' and keep the water on your left. After the second bridge the city simply ',
      make('richTextItalic', { text: plain('stops talking') }),
      '. Bring bread for yourself, not for the ducks: they have ',
      make('richTextUrl', { text: plain('a letter'), url: 'https://ducks.example/bread' }),
      ' about it.',
    ),
  ];
}

/** A post with every kind of block and of text. */
export function everyBlock(world: World): td.PageBlock[] {
  // voiceContent returns the content of a whole voice message. A page block needs only the note
  // inside it, so that is taken out here.
  const { voice_note } = voiceContent(world, 6);
  // Starting with the blocks of canalWalk makes the short form an exact beginning of the full one,
  // so nothing the reader has already seen changes when the rest arrives. New blocks therefore
  // belong after it. In the tables, cells that span must be counted by hand: "Sunday" covers two
  // rows, so its own row has eight cells and the row of the ducks only seven, and the closing line
  // about tea spans all three columns. The mention of Mira takes her id from idOf, so it follows
  // her if the id changes.
  return [
    ...canalWalk(world),
    make('pageBlockHeader', { header: plain('Before you go') }),
    make('pageBlockList', {
      items: [
        item('1.', 'Look at the sky'),
        item('2.', 'Don’t believe it'),
        item(
          '3.',
          'Take the jacket',
          undefined,
          make('pageBlockList', { items: [item('a.', 'and its hood'), item('', 'which is in the other jacket')] }),
        ),
      ],
    }),
    make('pageBlockList', { items: [item('', 'Sandwiches', true), item('', 'Map', true), item('', 'The other glove', false)] }),
    make('pageBlockSubheader', { subheader: plain('What the heron said') }),
    make('pageBlockPullQuote', { text: plain('You are standing in my kitchen.'), credit: plain('The heron, lock 4') }),
    make('pageBlockBlockQuote', {
      blocks: [paragraph('A canal is a river that has agreed to wait.')],
      credit: plain('Scratched into the lock gate'),
    }),
    make('pageBlockExpandableBlockQuote', {
      text: plain(
        'The lock keeper’s notebook, 1911. Monday: rain. Tuesday: rain, and a piano on a coal barge. Wednesday: the piano again, going the other way. Thursday: asked about the piano and was told it was a different piano. Friday: rain. Saturday: three pianos. I have stopped asking.',
      ),
      credit: plain('From the museum at Armley'),
    }),
    make('pageBlockSectionHeading', { text: plain('Numbers for those who like them'), size: 2 }),
    make('pageBlockTable', {
      caption: plain('The three locks'),
      is_bordered: true,
      is_striped: true,
      cells: [
        [
          cell('Lock', { is_header: true }),
          cell('Rise', { is_header: true, align: make('pageBlockHorizontalAlignmentRight') }),
          cell('Built', { is_header: true }),
        ],
        [cell('Office'), cell('2.9 m', { align: make('pageBlockHorizontalAlignmentRight') }), cell('1777')],
        [cell('Oddy'), cell('3.1 m', { align: make('pageBlockHorizontalAlignmentRight') }), cell('1774')],
        [cell('Closed for tea from three to four', { colspan: 3, align: make('pageBlockHorizontalAlignmentCenter') })],
      ],
    }),
    make('pageBlockTable', {
      caption: plain('Who is where, and when'),
      is_bordered: true,
      is_compact: true,
      cells: [
        ['Day', 'Bird', '8:00', '10:00', '12:00', '14:00', '16:00', '18:00'].map((text) => cell(text, { is_header: true })),
        [cell('Sunday', { rowspan: 2 }), ...['Heron', 'lock 4', 'lock 4', 'lock 4', 'lock 5', 'lock 4', 'gone'].map((text) => cell(text))],
        ['Ducks', 'café', 'café', 'café', 'café', 'café', 'café'].map((text) => cell(text)),
      ],
    }),
    make('pageBlockMathematicalExpression', { expression: 't = 9 km / (4 km/h) + 2 × tea' }),
    make('pageBlockPreformatted', { text: plain('walk --slow --left-bank\n  > heron: found\n  > hurry: not found'), language: 'sh' }),
    make('pageBlockVideo', { video: videoOf(world), caption: caption('The last hill, in six seconds'), need_autoplay: false }),
    make('pageBlockAnimation', { animation: animationOf(world), caption: caption('How the café feels about you'), need_autoplay: true }),
    make('pageBlockAudio', { audio: audioOf(world), caption: caption('For the way back') }),
    make('pageBlockVoiceNote', { voice_note, caption: caption('The bells at noon') }),
    make('pageBlockDocument', { document: documentOf(world, 'Handrail section.pdf'), caption: caption('Footbridge 9, for the curious') }),
    make('pageBlockMap', {
      location: make('location', { latitude: 53.7931, longitude: -1.5494 }),
      zoom: 14,
      width: 600,
      height: 300,
      caption: caption('Start here'),
    }),
    make('pageBlockCollage', { blocks: [photo(world, 'street', 32, ''), photo(world, 'mill', 33, '')], caption: caption('Both banks') }),
    make('pageBlockSlideshow', {
      blocks: [photo(world, 'hills', 34, 'Ten past four'), photo(world, 'hills', 35, 'Half past four')],
      caption: caption('The light goes'),
    }),
    make('pageBlockDetails', {
      header: plain('If it rains'),
      blocks: [paragraph('It is the same walk, but you meet fewer people and better ones.')],
    }),
    make('pageBlockEmbedded', {
      url: 'https://maps.example/canal-walk',
      poster_photo: photoOf(world, 'plan', 36),
      width: 600,
      height: 400,
      caption: caption('The route'),
    }),
    make('pageBlockEmbeddedPost', {
      url: 'https://ducks.example/1',
      author: 'The Duck Gazette',
      date: 1_789_100_000,
      blocks: [paragraph('Local human drops whole sandwich. “A fair exchange,” say witnesses.')],
    }),
    make('pageBlockChatLink', { title: 'Hill walkers', username: 'hillwalkers_leeds' }),
    make('pageBlockButtonRow', {
      buttons: [
        make('inlineButton', {
          text: plain('Open the map'),
          type: make('inlineKeyboardButtonTypeUrl', { url: 'https://maps.example/canal-walk' }),
        }),
        make('inlineButton', {
          text: plain('Copy the place'),
          type: make('inlineKeyboardButtonTypeCopyText', { text: '53.7931, -1.5494' }),
        }),
      ],
    }),
    paragraph(
      make('richTextUnderline', { text: plain('Underlined') }),
      ', ',
      make('richTextStrikethrough', { text: plain('struck out') }),
      ', ',
      make('richTextMarked', { text: plain('marked') }),
      ', ',
      make('richTextFixed', { text: plain('fixed') }),
      ', H',
      make('richTextSubscript', { text: plain('2') }),
      'O, 9 km',
      make('richTextSuperscript', { text: plain('2') }),
      ', a ',
      make('richTextSpoiler', { text: plain('heron') }),
      ', ',
      make('richTextMentionName', { text: plain('Mira'), user_id: idOf('mira') }),
      ', ',
      make('richTextMention', { text: plain('@luca_ferrante'), username: 'luca_ferrante' }),
      ', ',
      make('richTextHashtag', { text: plain('#slowsundays'), hashtag: '#slowsundays' }),
      ', ',
      make('richTextEmailAddress', { text: plain('walks@weekends.example'), email_address: 'walks@weekends.example' }),
      ' and ',
      make('richTextPhoneNumber', { text: plain('+44 7700 900123'), phone_number: '+44 7700 900123' }),
      '.',
    ),
    make('pageBlockThinking', { text: plain('Is the heron the same heron every time?') }),
    make('pageBlockRelatedArticles', {
      header: plain('More slow Sundays'),
      articles: [
        make('pageBlockRelatedArticle', {
          url: 'https://weekends.example/ribblehead',
          title: 'The slow train to Ribblehead',
          description: 'Two hours, one viaduct, no hurry at all.',
          author: 'Weekends by Rail',
          publish_date: 1_788_500_000,
        }),
      ],
    }),
    make('pageBlockAnchor', { name: 'end' }),
    make('pageBlockDivider'),
    make('pageBlockUnsupported'),
    make('pageBlockFooter', { footer: plain('Leeds in pictures. Corrections by pigeon, please.') }),
  ];
}
