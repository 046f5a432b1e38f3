import { useStore } from '../../../ui/use-store';
import { lastEditable } from '../../conversation/feed';
import type { ConversationDetail } from '../../messages/records';
import { withOutgoing } from '../../outbox/bubbles';
import { Composer } from './composer';
import type { OpenChat } from './open-chat';
import type { SendChoice } from './send-menu';
import { useLinkPreview } from './use-link-preview';

export interface ChatComposerProps {
  chat: OpenChat;
  detail: ConversationDetail;
  onAttach: () => void;
}

/** The composer of the open chat. It subscribes to the draft itself, so that a key press doesn't render the whole screen. */
export function ChatComposer({ chat, detail, onAttach }: ChatComposerProps) {
  const { conversation, draft, typing, outbox } = chat;
  const text = useStore(draft.state, (state) => state.text);
  const editing = useStore(draft.state, (state) => state.context?.kind === 'edit');
  const { preview, dismiss, clear } = useLinkPreview(text, !editing);
  const submit = (options: SendChoice) => {
    chat.send({ preview, ...options });
    clear();
  };
  const editLast = () => {
    const { messages } = withOutgoing(conversation.feed.get(), outbox.entries.get(), conversation, outbox);
    const last = lastEditable(messages, conversation.me);
    // While the newest message is being sent, edit nothing: the user does not mean the one before it.
    if (last && !last.onItsWay) draft.edit(last);
  };
  return (
    <Composer
      place={chat}
      detail={detail}
      preview={preview}
      onDismissPreview={dismiss}
      onSubmit={submit}
      onTyped={() => typing.typed()}
      onEditLast={editLast}
      onAttach={onAttach}
      sendMenu
    />
  );
}
