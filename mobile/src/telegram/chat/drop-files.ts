import { ApiFailure } from '../../core/api-failure';
import { Alert } from '../../desktop/alert';
import { DROP_COPY_MAX, localMediaFromDrop } from '../../desktop/files-drop';
import type { PickedMedia } from '../../desktop/files-picker';
import { errorText, t } from '../../i18n';
import { copyInto, dropUpload } from '../../tg-core';
import type { TgDraft } from './draft';
import { showFailure } from './open-chat';

/** Sends dropped files. TDLib needs a path, so each file is copied first. They reply to the message that was selected at the drop. */
export async function sendDropped(files: readonly File[], draft: TgDraft): Promise<void> {
  const { replyTo } = draft;
  const tooLarge = files.find(({ size }) => size > DROP_COPY_MAX);
  if (tooLarge) return Alert.alert(t('shell_drop_too_large', { name: tooLarge.name }));
  const ready: PickedMedia[] = [];
  const left: string[] = [];
  // Copy the files one after another, as each is read into memory as a whole.
  for (const file of files)
    try {
      ready.push(await localMediaFromDrop(file, copyInto(draft.outgoing)));
    } catch (failure) {
      if (failure instanceof ApiFailure) left.push(`${file.name}: ${errorText(failure)}`);
      else {
        for (const { path } of ready) dropUpload(path);
        return showFailure(failure);
      }
    }
  if (left.length > 0) Alert.alert(left.join('\n'));
  if (ready.length > 0) await draft.sendDropped(ready, replyTo);
}
