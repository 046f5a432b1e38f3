import { decryptFile, type FilePayload, wipe } from '../../crypto';
import type { FileService } from '../conversation/conversation';
import type { AlbumRef } from '../messages/payload';
import type { FilesApi } from '../site-api';

/** A chosen or recorded file that is being sent to a chat. */
export interface OutgoingFile {
  /** An object URL, or the URL of one of the page's own files. */
  uri: string;
  name: string;
  type: string;
  /** In bytes. 0 if unknown. */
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

/** Downloads and decrypts a message's file, and returns the URL of the decrypted copy. If the app is locked meanwhile, no copy is kept. */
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
