import type { ApiClient } from '../core/api-client';

/** The API methods that the chats need. */
export type SiteApi = Pick<ApiClient, 'get' | 'post'>;
/** The API methods that the chats need to send and open files. */
export type FilesApi = Pick<ApiClient, 'get' | 'post' | 'upload' | 'download'>;
