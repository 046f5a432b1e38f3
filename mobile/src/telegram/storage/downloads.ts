import { canExport, fileState, type td, type TdClient } from '../../tg-core';

const PAGE = 100;
/** The priority: higher than for automatic downloads of other media, lower than for photos and for files that the user is waiting for. */
const QUEUED = 8;

/** The files that the user asked to download, done or not. */
export const listDownloads = async (client: TdClient, query = ''): Promise<readonly td.fileDownload[]> =>
  (
    await client.invoke({
      '@type': 'searchFileDownloads',
      query,
      only_active: false,
      only_completed: false,
      offset: '',
      limit: PAGE,
    })
  ).files;

export const queueDownload = (client: TdClient, file_id: number, chat_id: number, message_id: number): Promise<unknown> =>
  client.invoke({ '@type': 'addFileToDownloads', file_id, chat_id, message_id, priority: QUEUED });

export const pauseDownload = (client: TdClient, file_id: number, is_paused: boolean): Promise<unknown> =>
  client.invoke({ '@type': 'toggleDownloadIsPaused', file_id, is_paused });

/** Removes the file from the list of downloads. */
export const removeDownload = (client: TdClient, file_id: number, delete_from_cache: boolean): Promise<unknown> =>
  client.invoke({ '@type': 'removeFileFromDownloads', file_id, delete_from_cache });

/** Returns the file of a message that can be downloaded separately. Photos and stickers can't: they are shown in the chat. */
export function messageFile({ content }: td.message): td.file | null {
  switch (content['@type']) {
    case 'messageDocument':
      return content.document.document;
    case 'messageVideo':
      return content.video.video;
    case 'messageAudio':
      return content.audio.audio;
    case 'messageAnimation':
      return content.animation.animation;
    case 'messageVoiceNote':
      return content.voice_note.voice;
    default:
      return null;
  }
}

export type DownloadAction = 'open' | 'pause' | 'resume' | 'remove';

/** Returns the actions for an entry, depending on the current state of its file. */
export function downloadActions({ message, is_paused }: td.fileDownload, file: td.file | null): readonly DownloadAction[] {
  if (file && fileState(file).complete) return canExport(message) ? ['open', 'remove'] : ['remove'];
  return [is_paused ? 'resume' : 'pause', 'remove'];
}
