import { ApiFailure } from '../../core/api-failure';
import { MAX_FILE_BYTES } from '../../core/limits';
import {
  decryptFile,
  encryptFile,
  FILE_SECRET_CONTENT_TYPE,
  fileFrame,
  type FilePayload,
  isImageType,
  releaseStream,
  wipe,
} from '../../crypto';
import type { Conversation, FileService, SendOptions } from '../conversation/conversation';
import { type AlbumRef, attachmentPayload, fileMeta, type Thumbnail } from '../messages/payload';
import type { FilesApi } from '../site-api';
import { threadPlace } from '../topics/topic-rules';

/** A chosen or recorded file on its way into a chat. */
export interface OutgoingFile {
  /** An object URL of the page, or the address of one of its own files. */
  uri: string;
  name: string;
  type: string;
  /** In bytes; 0 when not known. */
  size: number;
  image: boolean;
  width?: number;
  height?: number;
}

export interface AttachmentOptions {
  caption?: string;
  /** Length of a recording, in seconds. */
  secs?: number;
  album?: AlbumRef;
  /** A round video. */
  round?: boolean;
}

export type AttachmentExtras = Pick<SendOptions, 'replyTo' | 'thread'>;

async function thumbnailOf(files: FileService, { uri, type, image, width, height }: OutgoingFile): Promise<Thumbnail | null> {
  if (type.startsWith('video/')) return files.videoThumbnail(uri);
  if (!image || !isImageType(type) || !width || !height) return null;
  return files.thumbnail(uri, width, height).catch(() => null);
}

/** Encrypts a file and uploads it as a message. */
export async function uploadAttachment(
  conversation: Conversation,
  file: OutgoingFile,
  { caption, secs, album, round }: AttachmentOptions,
  { replyTo, thread }: AttachmentExtras,
  progress?: (fraction: number) => void,
): Promise<void> {
  const { files, api } = conversation;
  if (file.size > MAX_FILE_BYTES) throw new ApiFailure(413, 'file_too_large');
  if (!files) throw new ApiFailure(0, 'unavailable');
  const bytes = await files.read(file.uri, MAX_FILE_BYTES);
  const sealed: Uint8Array[] = [];
  try {
    const { key, stream } = await encryptFile(bytes);
    sealed.push(...stream);
    const payload = attachmentPayload({
      name: file.name,
      type: file.type,
      image: file.image,
      size: bytes.length,
      key,
      thumb: await thumbnailOf(files, file),
      caption: caption?.trim(),
      secs,
      album,
      round,
    });
    const kind = payload.t === 'image' ? 'image' : 'file';
    const place = thread ? threadPlace(thread.root) : conversation.place();
    await conversation.postEncrypted(payload, (epoch, text) => {
      const head = fileMeta(kind, epoch, text, place, replyTo?.id);
      return api.upload(`${conversation.base()}/files`, fileFrame(head, sealed), FILE_SECRET_CONTENT_TYPE, progress);
    });
  } finally {
    wipe(bytes);
    void releaseStream(sealed);
  }
}

/** Downloads and decrypts a message's file; yields the address of the decrypted copy. A lock meanwhile leaves no copy. */
export async function openFile(
  api: Pick<FilesApi, 'download'>,
  files: Pick<FileService, 'epoch' | 'save'>,
  conversationId: string,
  messageId: string,
  { name, key, size }: Pick<FilePayload, 'name' | 'key' | 'size'>,
): Promise<string> {
  const epoch = files.epoch();
  const path = `/api/conversations/${encodeURIComponent(conversationId)}/files/${encodeURIComponent(messageId)}`;
  const stream = await api.download(path);
  try {
    const bytes = await decryptFile(stream, key, size);
    try {
      return await files.save(name, bytes, epoch);
    } finally {
      wipe(bytes);
    }
  } finally {
    wipe(stream);
  }
}
