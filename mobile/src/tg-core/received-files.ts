import type * as td from './td';
import type { TdClient } from './td-client';

/** How much of a file is on this computer. */
export interface TgFileState {
  id: number;
  /** Null until the whole file is downloaded. */
  path: string | null;
  size: number;
  downloaded: number;
  downloading: boolean;
  complete: boolean;
}

export const NO_FILE: TgFileState = { id: 0, path: null, size: 0, downloaded: 0, downloading: false, complete: false };

export function fileState({ id, size, expected_size, local }: td.file): TgFileState {
  const complete = local.is_downloading_completed && local.path !== '';
  return {
    id,
    path: complete ? local.path : null,
    size: size || expected_size,
    downloaded: local.downloaded_size,
    downloading: local.is_downloading_active,
    complete,
  };
}

/** Whether a sent file may have been deleted. It stays where the user chose it, and TDLib checks that only before a download. */
export const mayBeGone = ({ local, remote }: td.file): boolean =>
  local.is_downloading_completed && !local.can_be_deleted && remote.is_uploading_completed;

export const download = (client: TdClient, file_id: number, priority = 1): Promise<td.file> =>
  client.invoke({ '@type': 'downloadFile', file_id, priority, offset: 0, limit: 0, synchronous: false });

export const cancelDownload = (client: TdClient, file_id: number): Promise<unknown> =>
  client.invoke({ '@type': 'cancelDownloadFile', file_id, only_if_pending: false });

/** Whether the sender allows saving the message's file outside the app. */
export const canExport = ({ can_be_saved, self_destruct_type }: td.message): boolean => can_be_saved && !self_destruct_type;

export type FileKind = 'photo' | 'video' | 'gif' | 'round' | 'voice' | 'audio' | 'sticker' | 'file';
export type Network = 'wifi' | 'cellular' | 'none';

/** What an account downloads automatically. Sizes are in bytes. */
export interface AutoDownload {
  photos: boolean;
  videosMax: number;
  filesMax: number;
  onCellular: boolean;
}

const MIB = 1024 * 1024;
export const DEFAULT_AUTO: AutoDownload = { photos: true, videosMax: 10 * MIB, filesMax: 10 * MIB, onCellular: false };

export function shouldAutoDownload(kind: FileKind, size: number, network: Network, auto: AutoDownload): boolean {
  if (network === 'none') return false;
  if (kind === 'photo') return auto.photos;
  if (kind === 'voice' || kind === 'round' || kind === 'sticker') return true;
  const most = kind === 'video' || kind === 'gif' ? auto.videosMax : auto.filesMax;
  return (network === 'wifi' || auto.onCellular) && size <= most;
}
