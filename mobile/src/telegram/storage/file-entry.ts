import { services } from '../../core/services';
import { localUri } from '../../desktop/files-address';
import { t } from '../../i18n';
import { canExport, fileState, type td, type TgAccount } from '../../tg-core';
import type { MenuEntry } from '../../ui/menus';
import { showFailure } from '../chat/open-chat';
import { messageFile, queueDownload } from './downloads';

/** Returns the menu entry that downloads a message's file or, after that, saves it elsewhere. */
export function fileEntry({ client, core }: TgAccount, message: td.message): MenuEntry | null {
  const own = messageFile(message);
  if (!own) return null;
  const { complete, path } = fileState(core.files.get(own.id) ?? own);
  if (!complete)
    return {
      title: t('tg_media_download'),
      onPress: () => void queueDownload(client, own.id, message.chat_id, message.id).catch(showFailure),
    };
  if (!canExport(message)) return null;
  const save = () => services().files.share(localUri(path!), 'application/octet-stream');
  return { title: t('tg_media_save'), onPress: () => void save().catch(showFailure) };
}
