import { ApiFailure } from '../../core/api-failure';
import { Alert } from '../../desktop/alert';
import { DROP_COPY_MAX, localMediaFromDrop } from '../../desktop/files-drop';
import type { PickedMedia } from '../../desktop/files-picker';
import { errorText, t } from '../../i18n';
import { copyInto, dropUpload } from '../../tg-core';
import type { TgDraft } from './draft';
import { showFailure } from './open-chat';

/** Telegram takes files by their path, so what is dropped is copied first. They answer what the user was answering then. */
export async function sendDropped(files: readonly File[], draft: TgDraft): Promise<void> {
  const { replyTo } = draft;
  const tooLarge = files.find(({ size }) => size > DROP_COPY_MAX);
  if (tooLarge) return Alert.alert(t('shell_drop_too_large', { name: tooLarge.name }));
  const ready: PickedMedia[] = [];
  const left: string[] = [];
  // One after another: each passes through memory whole.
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
