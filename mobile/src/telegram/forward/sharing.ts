import { CopyGuard, type ForwardDraft, ForwardRefused, stripFormatting } from '../../chats';
import { File, localPath, nativeFiles } from '../../desktop/files';
import { measure } from '../../desktop/files-pictures';
import { t } from '../../i18n';
import { mediaContent, sendContent, sendUpload, type td, type TgAccount } from '../../tg-core';
import { uploadsOf } from '../chat/uploads';

/** A picture is sent as a photo. Everything else is sent as a plain file, whose type Telegram must not guess. */
async function fileContent(uri: string, { name, mime, image }: NonNullable<ForwardDraft['file']>, caption: td.formattedText | null) {
  const path = localPath(uri);
  const size = new File(uri).size ?? 0;
  // Telegram refuses large photos. If the size is unknown, the picture is sent as a file.
  const sides = image && size > 0 ? await measure(uri) : null;
  if (sides) return mediaContent({ path, name, mime, size, kind: 'photo', ...sides }, caption);
  const document = {
    '@type': 'inputDocument',
    document: { '@type': 'inputFileLocal', path },
    disable_content_type_detection: !image,
  } as const;
  return { '@type': 'inputMessageDocument', document, ...(caption && { caption }) } as const;
}

/** Shares one message of a team chat to Telegram. */
export class Sharing {
  readonly #guard = new CopyGuard((uri) => void nativeFiles.discard(uri));
  readonly #draft: ForwardDraft;

  constructor(draft: ForwardDraft) {
    this.#draft = draft;
  }

  /** Resolves to false if the user has left the screen meanwhile. */
  async send(account: TgAccount, chatId: number): Promise<boolean> {
    const { file } = this.#draft;
    const target = { client: account.client, chatId };
    const text = this.#words(account, file ? 'message_caption_length_max' : 'message_text_length_max');
    if (!file) {
      if (text) await sendContent(target, { '@type': 'inputMessageText', text, clear_draft: false });
      return true;
    }
    const uri = await file.open();
    if (!this.#guard.hold(uri)) return false;
    const content = await fileContent(uri, file, text);
    const copy = this.#guard.handOver();
    if (copy === null) return false;
    // From now on `Uploads` keeps the copy for as long as Telegram needs it.
    await sendUpload(uploadsOf(account), target, content, localPath(copy));
    return true;
  }

  readonly leave = (): void => this.#guard.leave();

  #words({ core }: TgAccount, option: string): td.formattedText | null {
    const text = stripFormatting(this.#draft.text ?? '').trim();
    const max = core.option(option);
    if (typeof max === 'number' && max > 0 && [...text].length > max) throw new ForwardRefused(t('tg_chat_too_long', { max }));
    return text === '' ? null : { '@type': 'formattedText', text, entities: [] };
  }
}
