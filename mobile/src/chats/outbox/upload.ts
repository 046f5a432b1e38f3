import { ApiFailure } from '../../core/api-failure';
import { MAX_FILE_BYTES } from '../../core/limits';
import { encryptFile, FILE_SECRET_CONTENT_TYPE, fileFrame, isImageType, releaseStream, wipe } from '../../crypto';
import type { OutgoingFile } from '../sending/attachments';
import type { ChatService } from '../list/chat-service';
import type { FileService } from '../conversation/conversation';
import { attachmentPayload, fileMeta, type Thumbnail } from '../messages/payload';
import type { FilesApi } from '../site-api';
import type { Entry, WrittenFile } from './entry';
import { chatPath, isStale, seal } from './requests';

export interface UploadDeps {
  api: Pick<FilesApi, 'upload'>;
  chats: Pick<ChatService, 'detail' | 'chatKey'>;
  files: FileService | null;
}

export interface UploadReport {
  /** Called before each attempt with the nonce that the site will store with the message. */
  leaving(nonce: string): void;
  progress?: ((fraction: number) => void) | undefined;
}

async function thumbnailOf(files: FileService, { uri, type, image, width, height }: OutgoingFile): Promise<Thumbnail | null> {
  if (type.startsWith('video/')) return files.videoThumbnail(uri);
  if (!image || !isImageType(type) || !width || !height) return null;
  return files.thumbnail(uri, width, height).catch(() => null);
}

/** Encrypts a file, uploads it as a message and returns the message's id. */
export async function uploadFile(
  { api, chats, files }: UploadDeps,
  { destination, place }: Pick<Entry, 'destination' | 'place'>,
  { file, options, replyTo }: WrittenFile,
  { leaving, progress }: UploadReport,
): Promise<string> {
  if (file.size > MAX_FILE_BYTES) throw new ApiFailure(413, 'file_too_large');
  if (!files) throw new ApiFailure(0, 'unavailable');
  const bytes = await files.read(file.uri, MAX_FILE_BYTES);
  const stream: Uint8Array[] = [];
  try {
    const sealedFile = await encryptFile(bytes);
    stream.push(...sealedFile.stream);
    const { name, type, image } = file;
    const { caption, ...rest } = options;
    const thumb = await thumbnailOf(files, file);
    const payload = attachmentPayload({
      ...rest,
      name,
      type,
      image,
      thumb,
      size: bytes.length,
      key: sealedFile.key,
      caption: caption?.trim(),
    });
    // From now on only the encrypted stream is needed, and a slow upload takes minutes.
    wipe(bytes);
    const kind = payload.t === 'image' ? 'image' : 'file';
    for (let fresh = false; ; fresh = true) {
      const { detail, sealed } = await seal(chats, destination.id, payload, fresh);
      const head = fileMeta(kind, detail.epoch, sealed, place, replyTo);
      leaving(sealed.nonce);
      try {
        const answer = await api.upload(`${chatPath(destination.id)}/files`, fileFrame(head, stream), FILE_SECRET_CONTENT_TYPE, progress);
        return typeof answer.id === 'string' ? answer.id : '';
      } catch (failure) {
        if (fresh || !isStale(failure)) throw failure;
      }
    }
  } finally {
    wipe(bytes);
    void releaseStream(stream);
  }
}
