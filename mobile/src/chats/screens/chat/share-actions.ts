import { services } from '../../../core/services';
import { t } from '../../../i18n';
import type { RouteName } from '../../../ui/stack';
import { draftOf, putDraft, toInstagram, toTelegram } from '../../sending/forward-drafts';
import type { BubbleContext, MessageAction } from '../../messages/message-actions';
import type { MessageRow } from '../../messages/records';

/** The menu entries that forward a message to Telegram or Instagram. */
export function shareActions({ conversation, navigation }: BubbleContext, message: MessageRow): MessageAction[] {
  const { telegram, instagram } = services();
  const draft = draftOf(conversation, message);
  if (!draft) return [];
  const forwardTo = (title: string, route: RouteName) => ({ title, onPress: () => navigation.navigate(route, { draft: putDraft(draft) }) });
  return [
    toTelegram(message).allowed && telegram.accounts?.ready().length ? forwardTo(t('tg_fwd_to_telegram'), 'TgForwardToTelegram') : [],
    toInstagram(message).allowed && instagram.accounts.all().length ? forwardTo(t('ig_fwd_to_instagram'), 'IgForwardToInstagram') : [],
  ].flat();
}
