import { fromInstagram } from '../../../chats';
import { t } from '../../../i18n';
import { HEART, type IgDirectMessage, retryMessage, type IgSendTarget } from '../../../ig-core';
import type { MenuEntry } from '../../../ui/menus';

export interface ForwardParams {
  account: string;
  thread: string;
  messages: readonly string[];
}

export interface MessageMenuActions {
  onReply(message: IgDirectMessage): void;
  onError(text: string): void;
  onForward(params: ForwardParams): void;
}

/** The menu entries for a message. */
export function messageMenuItems(
  to: IgSendTarget,
  message: IgDirectMessage,
  { onReply, onError, onForward }: MessageMenuActions,
): MenuEntry[] {
  const { session, thread } = to;
  const { account, backend, store } = session;
  if (message.pending) return [];
  const copy: MenuEntry[] = message.text
    ? [{ title: t('ig_menu_copy'), onPress: () => void navigator.clipboard.writeText(message.text).catch(() => {}) }]
    : [];
  if (message.failed) {
    const retry = async () => {
      const result = await retryMessage(to, message);
      if (!result.ok) onError(t(result.key));
    };
    const again = { title: t('ig_menu_retry'), onPress: () => void retry() };
    // Without this entry a failed message would stay for good, even after a restart.
    const drop = { title: t('ig_comments_delete'), danger: true, onPress: () => store.dropUnsent(thread.id, message.id) };
    return [...(message.attachments.length > 0 ? [] : [again]), ...copy, drop];
  }
  const own = (from: string) => from === account.igId;
  const liked = message.reactions.some(({ from }) => own(from));
  const react = async () => {
    try {
      await backend.react(thread, message.id, liked ? null : HEART);
      store.patchMessage(thread.id, message.id, ({ reactions }) => {
        const others = reactions.filter(({ from }) => !own(from));
        return { reactions: liked ? others : [...others, { emoji: HEART, from: account.igId }] };
      });
    } catch {
      onError(t('ig_error_generic'));
    }
  };
  // Instagram's API doesn't support groups, and a local message has no Instagram id yet.
  const answerable = !message.unsupported && !thread.group && !message.local;
  return [
    ...(answerable
      ? [
          { title: liked ? t('ig_menu_unreact') : t('ig_menu_react'), onPress: () => void react() },
          { title: t('ig_menu_reply'), onPress: () => onReply(message) },
        ]
      : []),
    ...copy,
    ...(fromInstagram(message).allowed
      ? [
          {
            title: t('ig_fwd_to_tessarine'),
            onPress: () => onForward({ account: account.key, thread: thread.id, messages: [message.id] }),
          },
        ]
      : []),
  ];
}
