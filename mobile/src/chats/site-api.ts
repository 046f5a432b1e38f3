import type { ApiClient } from '../core/api-client';

/** What the chats' model needs of the site. */
export type SiteApi = Pick<ApiClient, 'get' | 'post'>;
