import { services, sessionReady } from '../../core/services';
import { shareDecrypted } from '../../crypto';
import { Attachment } from '../bubbles/attachment';
import type { BubbleContext } from '../messages/message-actions';
import type { MessageRow } from '../messages/records';

export interface RecordingBodyProps {
  message: MessageRow;
  ctx: Pick<BubbleContext, 'conversation' | 'run'>;
}

/** A recording that this app can't play. The user can save the file and open it in another program. */
export function UnplayableBody({ message, ctx: { conversation, run } }: RecordingBodyProps) {
  const { payload } = message;
  if (payload?.t !== 'file') return null;
  const save = async () => shareDecrypted(services().files, sessionReady, await conversation.openAttachment(message), payload.type);
  return <Attachment message={message} onOpen={() => run(save)} />;
}
