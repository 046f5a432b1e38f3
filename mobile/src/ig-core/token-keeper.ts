import { IgAuthError } from './errors';
import { GRAPH_HOST, graphError, type IgHttp, type Json, parseJson, query } from './graph';

/** An account's sign-in, as it is stored encrypted on the device. */
export interface IgCredential {
  v: 1;
  token: string;
  expiresAt: number;
  refreshedAt: number;
}

export const REFRESH_AFTER_MS = 7 * 86_400_000;
const USUAL_LIFE_S = 60 * 86_400;

export const credentialFrom = (token: string, lifeSeconds: number, now: number): IgCredential => ({
  v: 1,
  token,
  expiresAt: now + 1000 * (Number.isFinite(lifeSeconds) && lifeSeconds > 0 ? lifeSeconds : USUAL_LIFE_S),
  refreshedAt: now,
});

export function parseCredential(text: string): IgCredential | null {
  const { v, token, expiresAt, refreshedAt } = Object(parseJson(text)) as Partial<IgCredential>;
  if (v !== 1 || typeof token !== 'string' || token === '') return null;
  return Number.isFinite(expiresAt) && Number.isFinite(refreshedAt) ? ({ v, token, expiresAt, refreshedAt } as IgCredential) : null;
}

export const needsRefresh = ({ expiresAt, refreshedAt }: IgCredential, now: number): boolean =>
  now < expiresAt && now - refreshedAt >= REFRESH_AFTER_MS;

/** Returns the access token. Renews it once it is a week old. */
export class TokenKeeper {
  #credential: IgCredential;
  readonly #http: IgHttp;
  readonly #save: (credential: string) => Promise<void>;
  readonly #now: () => number;
  #refreshing: Promise<string> | null = null;

  constructor(credential: IgCredential, http: IgHttp, save: (credential: string) => Promise<void>, now: () => number = Date.now) {
    this.#credential = credential;
    this.#http = http;
    this.#save = save;
    this.#now = now;
  }

  token = async (): Promise<string> => {
    const now = this.#now();
    if (now >= this.#credential.expiresAt) throw new IgAuthError('The Instagram sign-in has expired.');
    if (!needsRefresh(this.#credential, now)) return this.#credential.token;
    this.#refreshing ??= this.#refresh().finally(() => (this.#refreshing = null));
    return this.#refreshing;
  };

  /** If the renewal fails, the old token is used, as it still works. Only a refused sign-in is an error. */
  async #refresh(): Promise<string> {
    const { token } = this.#credential;
    const url = `${GRAPH_HOST}/refresh_access_token${query({ grant_type: 'ig_refresh_token', access_token: token })}`;
    const answer = await this.#http.request({ method: 'GET', url, responseType: 'text' }).catch(() => null);
    if (!answer) return token;
    const parsed = parseJson(answer.body) as Json | null;
    const renewed = parsed?.['access_token'];
    if (answer.status !== 200 || typeof renewed !== 'string' || renewed === '') {
      const error = graphError(answer.status, parsed);
      if (error instanceof IgAuthError) throw error;
      return token;
    }
    this.#credential = credentialFrom(renewed, Number(parsed?.['expires_in']), this.#now());
    this.#save(JSON.stringify(this.#credential)).catch(() => {
      // The next start renews the old token again.
    });
    return renewed;
  }
}
