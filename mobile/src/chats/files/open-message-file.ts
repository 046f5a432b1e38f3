import { sessionReady } from '../../core/services';
import { shareDecrypted } from '../../crypto';
import { t } from '../../i18n';
import type { Navigation } from '../../ui/stack';
import type { Conversation } from '../conversation/conversation';
import { mediaItemOf } from './media-items';
import type { MessageRow } from '../messages/records';

export interface OpenFileContext {
  conversation: Conversation;
  navigation: Navigation;
  /** Shows a text; null hides it. */
  setProgress: (text: string | null) => void;
  run: (task: () => Promise<unknown>) => unknown;
}

/** Opens an attachment: pictures and videos in the viewer, together with their album, and other files in a save dialog. */
export function openMessageFile(context: OpenFileContext, row: MessageRow, rows: readonly MessageRow[] = [row]): void {
  const { conversation, navigation, setProgress, run } = context;
  const { payload } = row;
  if (payload?.t !== 'file' && payload?.t !== 'image') return;
  if (mediaItemOf(row)) {
    const items = rows.flatMap((each) => mediaItemOf(each) ?? []);
    const index = items.findIndex(({ messageId }) => messageId === row.id);
    return navigation.navigate('Media', { id: conversation.id, items, index: Math.max(0, index) });
  }
  run(async () => {
    setProgress(t('opening_file'));
    try {
      const uri = await conversation.openAttachment(row);
      await shareDecrypted(conversation.files!, sessionReady, uri, payload.type);
    } finally {
      setProgress(null);
    }
  });
}
