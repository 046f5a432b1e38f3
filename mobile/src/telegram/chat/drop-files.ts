import { Alert } from '../../desktop/alert';
import { DropTooLargeError, localMediaFromDrop } from '../../desktop/files-drop';
import { t } from '../../i18n';
import { copyInto, dropUpload } from '../../tg-core';
import type { TgDraft } from './draft';
import { sayFailure } from './open-chat';

/** Telegram takes files by their path, so what is dropped is copied first. They answer what the user was answering then. */
export async function sendDropped(files: readonly File[], draft: TgDraft): Promise<void> {
  const { replyTo } = draft;
  const copies = await Promise.allSettled(files.map((file) => localMediaFromDrop(file, copyInto(draft.outgoing))));
  const failed = copies.find(({ status }) => status === 'rejected') as PromiseRejectedResult | undefined;
  const ready = copies.flatMap((copy) => (copy.status === 'fulfilled' ? [copy.value] : []));
  if (!failed) return draft.sendDropped(ready, replyTo);
  for (const { path } of ready) dropUpload(path);
  const { reason } = failed;
  if (reason instanceof DropTooLargeError) Alert.alert(t('shell_drop_too_large', { name: reason.fileName }));
  else sayFailure(reason);
}
