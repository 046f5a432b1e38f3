import type { ApiClient } from '../core/api-client';

/** What the chats' model needs of the site. */
export type SiteApi = Pick<ApiClient, 'get' | 'post'>;
/** With what files need. */
export type FilesApi = Pick<ApiClient, 'get' | 'post' | 'upload' | 'download'>;
