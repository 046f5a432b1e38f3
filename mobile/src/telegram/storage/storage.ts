import type { TdClient } from '../../tg-core';
import type { StoragePolicy } from '../files/media-settings';

const DAY = 86_400;
/** The library takes no time without an end. */
const ALWAYS_DAYS = 3650;

interface Limits {
  size: number;
  ttl: number;
  count: number;
  immunity_delay: number;
}

const optimize = (client: TdClient, limits: Limits): Promise<unknown> =>
  client.invoke({
    '@type': 'optimizeStorage',
    ...limits,
    file_types: [],
    chat_ids: [],
    exclude_chat_ids: [],
    return_deleted_file_statistics: false,
    chat_limit: 0,
  });

/** Deletes downloaded files that are too old or too many. */
export const applyStoragePolicy = (client: TdClient, { keepDays, maxBytes }: StoragePolicy): Promise<unknown> =>
  optimize(client, { size: maxBytes, ttl: DAY * (keepDays > 0 ? keepDays : ALWAYS_DAYS), count: -1, immunity_delay: -1 });

/** Deletes every downloaded file. */
export const clearCache = (client: TdClient): Promise<unknown> => optimize(client, { size: 0, ttl: 0, count: 0, immunity_delay: 0 });

/** In bytes. */
export interface StorageUsage {
  files: number;
  database: number;
}

export async function storageUsage(client: TdClient): Promise<StorageUsage> {
  const { files_size, database_size, language_pack_database_size, log_size } = await client.invoke({
    '@type': 'getStorageStatisticsFast',
  });
  return { files: files_size, database: database_size + language_pack_database_size + log_size };
}
