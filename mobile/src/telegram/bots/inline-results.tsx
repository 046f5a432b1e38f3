import { t } from '../../i18n';
import type { td } from '../../tg-core';
import type { InlineResult } from './inline-search';
import { PanelList, PanelRow } from './panel-list';

const KINDS = {
  inlineQueryResultAnimation: 'tg_preview_gif',
  inlineQueryResultArticle: 'tg_preview_rich',
  inlineQueryResultAudio: 'tg_preview_audio',
  inlineQueryResultContact: 'tg_preview_contact',
  inlineQueryResultDocument: 'tg_preview_file',
  inlineQueryResultGame: 'tg_preview_game',
  inlineQueryResultLocation: 'tg_preview_location',
  inlineQueryResultPhoto: 'tg_preview_photo',
  inlineQueryResultSticker: 'tg_preview_sticker',
  inlineQueryResultVenue: 'tg_preview_location',
  inlineQueryResultVideo: 'tg_preview_video',
  inlineQueryResultVoiceNote: 'tg_preview_voice',
} as const;

/** Returns the name of a result that has it in an inner object. */
function ownName(result: td.InlineQueryResult): string {
  switch (result['@type']) {
    case 'inlineQueryResultAudio':
      return [result.audio.performer, result.audio.title].filter(Boolean).join(' – ');
    case 'inlineQueryResultContact':
      return [result.contact.first_name, result.contact.last_name].filter(Boolean).join(' ');
    case 'inlineQueryResultGame':
      return result.game.title;
    case 'inlineQueryResultVenue':
      return result.venue.title;
    default:
      return '';
  }
}

export function resultLabel(result: td.InlineQueryResult): string {
  const title = 'title' in result && result.title;
  const description = 'description' in result && result.description;
  return title || description || ownName(result) || t(KINDS[result['@type']]);
}

export interface InlineResultsProps {
  results: readonly InlineResult[];
  button: td.inlineQueryResultsButton | null;
  hasMore: boolean;
  onPick: (find: InlineResult) => void;
  onButton: (button: td.inlineQueryResultsButton) => void;
  onMore: () => void;
}

/** The list of results from an inline bot. */
export const InlineResults = ({ results, button, hasMore, onPick, onButton, onMore }: InlineResultsProps) => (
  <PanelList maxHeight={240} onEnd={hasMore ? onMore : undefined}>
    {button && <PanelRow accent={button.text} onPress={() => onButton(button)} />}
    {results.map((find) => (
      <PanelRow key={`${find.queryId}:${find.result.id}`} text={resultLabel(find.result)} onPress={() => onPick(find)} />
    ))}
    {hasMore && <PanelRow accent={t('tg_inline_more')} onPress={onMore} />}
  </PanelList>
);
