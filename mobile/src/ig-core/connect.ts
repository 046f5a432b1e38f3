import type { ApiClient } from '../core/api-client';
import { ApiFailure } from '../core/api-failure';
import { type IgAccounts, isIgId } from './accounts';
import { IgAccountLimitError, IgDuplicateAccountError } from './errors';
import { type Json, parseJson } from './graph';
import type { IgProfile } from './records';
import type { SealKeyPair } from './seal';
import { credentialFrom, type IgCredential } from './token-keeper';

export const CLAIM_POLL_MS = 2000;
export const CLAIM_TIMEOUT_MS = 300_000;

export type IgConnectReason = 'denied' | 'taken' | 'limit' | 'expired' | 'failed' | 'cancelled' | 'unavailable';

export class IgConnectError extends Error {
  override name = 'IgConnectError';

  constructor(readonly reason: IgConnectReason) {
    super(`Instagram connection: ${reason}`);
  }
}

/** The site's error codes that end an attempt. After any other failure the next poll tries again. */
const ENDS = new Map<string, IgConnectReason>([
  ['instagram_denied', 'denied'],
  ['instagram_taken', 'taken'],
  ['instagram_limit', 'limit'],
  ['instagram_expired', 'expired'],
  ['instagram_failed', 'failed'],
  ['instagram_unavailable', 'unavailable'],
]);

export interface IgGrant {
  profile: IgProfile;
  credential: IgCredential;
}

export interface ConnectDeps {
  server: Pick<ApiClient, 'post'>;
  seal: { keyPair(): Promise<SealKeyPair> };
  browser: { open(url: string): void | Promise<void> };
  sleep(ms: number): Promise<void>;
  now(): number;
}

export function grantFrom(text: string, now: number): IgGrant {
  const { token, ig_user_id: igId, username, name, avatar, expires_in } = Object(parseJson(text)) as Json;
  if (typeof token !== 'string' || token === '' || !isIgId(igId)) throw new IgConnectError('failed');
  const profile = {
    igId,
    username: String(username ?? ''),
    name: String(name ?? username ?? ''),
    avatar: typeof avatar === 'string' ? avatar : null,
  };
  return { profile, credential: credentialFrom(token, Number(expires_in), now) };
}

const endOf = (failure: unknown): IgConnectReason | undefined => (failure instanceof ApiFailure ? ENDS.get(failure.code) : undefined);

/** Signs the user in to Instagram in the system's browser. The site returns the access token, encrypted with a key for this attempt. */
export async function connectBusiness(
  { server, seal, browser, sleep, now }: ConnectDeps,
  cancelled: () => boolean = () => false,
): Promise<IgGrant> {
  const { publicKey, open } = await seal.keyPair();
  const { url, state } = await server
    .post<{ url: string; state: string }>('/api/instagram/oauth/start', { public_key: publicKey })
    .catch((failure: unknown) => {
      throw new IgConnectError(endOf(failure) === 'unavailable' ? 'unavailable' : 'failed');
    });
  await browser.open(url);
  const deadline = now() + CLAIM_TIMEOUT_MS;
  while (now() < deadline) {
    if (cancelled()) throw new IgConnectError('cancelled');
    const answer = await server.post<{ sealed: string }>('/api/instagram/oauth/claim', { state }).catch((failure: unknown) => {
      const reason = endOf(failure);
      if (reason) throw new IgConnectError(reason);
      return null;
    });
    if (!answer) {
      await sleep(CLAIM_POLL_MS);
      continue;
    }
    let text: string;
    try {
      text = open(answer.sealed);
    } catch {
      throw new IgConnectError('failed');
    }
    return grantFrom(text, now());
  }
  throw new IgConnectError('expired');
}

export type ConnectResult = { ok: true } | { ok: false; reason: 'duplicate' | 'device_limit' };

/** Stores a connected account on this device, for the user who started the connection. */
export async function finishConnect(
  accounts: IgAccounts,
  owner: number,
  { profile, credential }: IgGrant,
  unlink: (igId: string) => Promise<unknown>,
): Promise<ConnectResult> {
  const text = JSON.stringify(credential);
  try {
    if (!(await accounts.reconnect(owner, profile, text))) await accounts.add(owner, 'business', profile, text);
    return { ok: true };
  } catch (error) {
    if (error instanceof IgDuplicateAccountError) return { ok: false, reason: 'duplicate' };
    if (!(error instanceof IgAccountLimitError)) throw error;
    await unlink(profile.igId).catch(() => {});
    return { ok: false, reason: 'device_limit' };
  }
}
