import { type ForwardItem, ForwardRefused, type OutgoingFile, type TelegramSource, telegramToOurs, toTessarine } from '../../chats';
import { MAX_FILE_BYTES } from '../../core/limits';
import { localUri } from '../../desktop/files';
import { measure } from '../../desktop/files-pictures';
import { t } from '../../i18n';
import { download, fileState, mayBeGone, type td, type TgAccount } from '../../tg-core';
import { senderName } from '../chat/names';

const PRIORITY = 32;
const MIB = 1024 * 1024;

export interface ForwardParams {
  account: string;
  chat: number;
  messages: readonly number[];
}

/** Whether this message may be forwarded to a team chat. */
export const canLeaveTelegram = (message: td.message): boolean => !message.sending_state && toTessarine(message, MAX_FILE_BYTES).allowed;

function refusalOf(message: td.message): string | null {
  const verdict = toTessarine(message, MAX_FILE_BYTES);
  if (verdict.allowed) return null;
  if (verdict.reason === 'too_large') return t('tg_fwd_refused_too_large', { max: Math.floor(MAX_FILE_BYTES / MIB) });
  return t(verdict.reason === 'protected' ? 'tg_fwd_refused_protected' : 'tg_fwd_refused_unsupported');
}

/** Identifies a file by its message. The id of the file itself changes when TDLib restarts. */
interface FromMessage {
  message: number;
}

async function itemOf(account: TgAccount, chat_id: number, message_id: number): Promise<ForwardItem<TelegramSource>[]> {
  const message = await account.client.invoke({ '@type': 'getMessage', chat_id, message_id });
  const refusal = refusalOf(message);
  if (refusal !== null) throw new ForwardRefused(refusal);
  return telegramToOurs(message, senderName(account, message.sender_id), t('tg_fwd_header'));
}

/** Loads the current version of these messages and converts them for a team chat. */
export async function itemsOf(account: TgAccount, chat: number, ids: readonly number[]): Promise<ForwardItem<FromMessage>[]> {
  const items = await Promise.all(
    ids.map(async (message) => (await itemOf(account, chat, message)).map((item) => Object.assign(item, { message }))),
  );
  return items.flat();
}

/** Returns the path of a downloaded file. Downloads it first if necessary. */
export function pathOf({ client, core }: Pick<TgAccount, 'client' | 'core'>, id: number): Promise<string> {
  const held = core.files.get(id);
  const known = held && !mayBeGone(held) && fileState(held).path;
  if (known) return Promise.resolve(known);
  return new Promise((resolve, reject) => {
    // Updates that arrive before the response may be about an earlier download.
    let asked = false;
    const stops: (() => void)[] = [];
    const end = (settle: () => void) => {
      for (const stop of stops) stop();
      settle();
    };
    const fail = (failure: unknown) => end(() => reject(failure));
    const look = (file: td.file) => {
      const { path, downloading } = fileState(file);
      if (path !== null) end(() => resolve(path));
      else if (!downloading && asked) fail(new Error('The download was stopped.'));
    };
    stops.push(
      core.watchFile(id, look),
      client.onClosed(() => fail(new Error('Telegram ended during the download.'))),
    );
    download(client, id, PRIORITY).then((file) => {
      asked = true;
      look(file);
    }, fail);
  });
}

/** Returns the file of a message, ready to be sent. It is read from TDLib's folder, without another copy. */
export async function fetched(account: TgAccount, chat: number, { message }: FromMessage): Promise<OutgoingFile> {
  const [item] = await itemOf(account, chat, message);
  if (item?.kind !== 'file') throw new Error('The message has changed.');
  const { fileId, size, name, mime, image } = item;
  const uri = localUri(await pathOf(account, fileId));
  const sides = image ? await measure(uri) : null;
  return { uri, name, type: mime, size, image, ...sides };
}
