import type { ApiClient } from '../core/api-client';

export interface IgServices {
  /** Whether the organisation's site offers Instagram. */
  enabled(): boolean;
}

export const createInstagramServices = (api: ApiClient): IgServices => ({ enabled: () => api.instagramEnabled });
