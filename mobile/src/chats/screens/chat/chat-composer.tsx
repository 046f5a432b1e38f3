import { useStore } from '../../../ui/use-store';
import { lastEditable } from '../../conversation/feed';
import type { ConversationDetail } from '../../messages/records';
import { topicGone } from '../../topics/topic-rules';
import { Composer } from './composer';
import type { OpenChat } from './open-chat';
import type { SendChoice } from './send-menu';
import { useLinkPreview } from './use-link-preview';

export interface ChatComposerProps {
  chat: OpenChat;
  detail: ConversationDetail;
  onAttach: () => void;
  /** Leaves a topic that is no longer there. */
  onGone: () => void;
}

/** The composer of the open chat. Reads what is being written, so that nothing around it has to. */
export function ChatComposer({ chat, detail, onAttach, onGone }: ChatComposerProps) {
  const { conversation, draft, typing } = chat;
  const { me } = conversation;
  const text = useStore(draft.state, (state) => state.text);
  const editing = useStore(draft.state, (state) => state.context?.kind === 'edit');
  const { preview, dismiss, clear } = useLinkPreview(text, !editing);

  const leaveIfGone = (failure: unknown) => topicGone(failure, conversation.topic) && onGone();
  const showSent = () => chat.sent.set((count) => count + 1);
  const submit = (options: SendChoice) => {
    const sending = () =>
      draft.send(async (written, context) => {
        if (context?.kind === 'edit') return conversation.edit(context.message, written, preview);
        const sent = await conversation.sendText(written, { replyTo: context?.message, quote: context?.quote, preview, ...options });
        if (!sent?.scheduled) showSent();
      });
    chat.run(sending, leaveIfGone);
    clear();
  };
  const editLast = () => {
    const last = lastEditable(conversation.feed.get().messages, me);
    if (last) draft.edit(last);
  };
  return (
    <Composer
      draft={draft}
      detail={detail}
      me={me}
      preview={preview}
      onDismissPreview={dismiss}
      onSubmit={submit}
      onTyped={() => typing.typed()}
      onEditLast={editLast}
      onAttach={onAttach}
      record={{
        conversation,
        error: chat.error,
        onSent: showSent,
        onError: (failure) => chat.run(() => Promise.reject(failure), leaveIfGone),
      }}
      sendMenu
    />
  );
}
