import type { ApiClient } from '../core/api-client';

/** Files on the organisation's site for Instagram to fetch. They stay there for an hour at most. */
export interface IgTempMedia {
  upload(bytes: Uint8Array, type: string): Promise<{ id: string; url: string }>;
  remove(id: string): Promise<void>;
}

export const tempMedia = (site: Pick<ApiClient, 'upload' | 'post'>): IgTempMedia => ({
  async upload(bytes, type) {
    const { id, url } = await site.upload('/api/instagram/media', [bytes], type);
    if (typeof id !== 'string' || !/^[0-9a-f]{32}$/.test(id) || typeof url !== 'string' || url === '')
      throw new Error('The server did not take the file.');
    return { id, url };
  },
  async remove(id) {
    await site.post(`/api/instagram/media/${id}/delete`, {});
  },
});
