import type { ApiClient } from '../../core/api-client';
import { ApiFailure } from '../../core/api-failure';
import type { SessionUser } from '../../core/session-state';

/** The largest profile photo, in bytes. */
export const AVATAR_MAX_BYTES = 150 * 1024;

/** A device on which the account is signed in. */
export interface SessionRow {
  id: string;
  device: string;
  current: boolean;
  last_seen_at: number;
}

/** A device that signs in without the second factor. */
export interface TrustedDevice {
  id: number;
  name: string;
  current: boolean;
  last_used_at: number;
}

interface SessionsAnswer {
  sessions: readonly SessionRow[];
}
interface DevicesAnswer {
  devices: readonly TrustedDevice[];
}

/** Reads and changes the user's own account on the site. */
export class ProfileService {
  readonly #api: Pick<ApiClient, 'get' | 'post' | 'upload'>;

  constructor(api: Pick<ApiClient, 'get' | 'post' | 'upload'>) {
    this.#api = api;
  }

  async load(): Promise<SessionUser> {
    return (await this.#api.get<{ user: SessionUser }>('/api/me')).user;
  }

  async setShowOnline(shown: boolean): Promise<SessionUser> {
    return (await this.#api.post<{ user: SessionUser }>('/api/profile/chat', { show_online: shown })).user;
  }

  /** Returns the new photo's id. */
  async uploadAvatar(jpeg: Uint8Array): Promise<number> {
    if (jpeg.length > AVATAR_MAX_BYTES) throw new ApiFailure(422, 'invalid_image');
    return Number((await this.#api.upload<{ avatar: number }>('/api/profile/avatar', [jpeg], 'image/jpeg')).avatar);
  }

  async removeAvatar(): Promise<void> {
    await this.#api.post('/api/profile/avatar/delete', {});
  }

  async sessions(): Promise<readonly SessionRow[]> {
    return (await this.#api.get<SessionsAnswer>('/api/profile/sessions')).sessions;
  }

  endSession(id: string): Promise<readonly SessionRow[]> {
    return this.#end(`${encodeURIComponent(id)}/end`);
  }

  endOthers(): Promise<readonly SessionRow[]> {
    return this.#end('end-others');
  }

  async trusted(): Promise<readonly TrustedDevice[]> {
    return (await this.#api.get<DevicesAnswer>('/api/profile/devices/trusted')).devices;
  }

  /** Calls `forgetOwn` if the removed device is this computer: its Touch ID record no longer works. */
  async removeTrusted(
    id: number,
    shown: readonly TrustedDevice[],
    forgetOwn: () => Promise<unknown>,
    ownId: number | null,
  ): Promise<readonly TrustedDevice[]> {
    const own = id === ownId || shown.some((device) => device.id === id && device.current);
    const { devices } = await this.#api.post<DevicesAnswer>(`/api/profile/devices/trusted/${id}/delete`, {});
    if (own) await forgetOwn();
    return devices;
  }

  /** If the session has already ended, the user has what they wanted: return the current list. */
  async #end(what: string): Promise<readonly SessionRow[]> {
    try {
      return (await this.#api.post<SessionsAnswer>(`/api/profile/sessions/${what}`, {})).sessions;
    } catch (failure) {
      if (failure instanceof ApiFailure && failure.code === 'not_found') return this.sessions();
      throw failure;
    }
  }
}
