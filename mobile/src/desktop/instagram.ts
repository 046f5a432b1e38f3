import { bridge, type FileRequest, type ProxyResponse, type StoreScope } from './bridge';

type IgRequest = Pick<FileRequest, 'method' | 'url'> & Partial<FileRequest>;

/** Sends requests to Instagram. The shell refuses every other host. */
export const igHttp = {
  request: ({ method, url, headers = {}, body, responseType = 'text' }: IgRequest): Promise<ProxyResponse> =>
    bridge().instagram.request({ method, url, headers, ...(body !== undefined && { body }), responseType }),
};

const items = (scope: StoreScope) => ({
  async get(key: string): Promise<string | null> {
    const { value, refused } = await bridge().store.get(scope, key);
    if (refused) throw new Error('The store refused to read.');
    return value;
  },
  set: (key: string, value: string): Promise<void> => bridge().store.set(scope, key, value),
  remove: (key: string): Promise<void> => bridge().store.remove(scope, key),
});

/** The device functions that `ig-core` needs. */
export const nativeIgPlatform = () => ({
  plain: items('plain'),
  secret: items('secret'),
  randomId: (): string => Array.from(crypto.getRandomValues(new Uint8Array(8)), (byte) => byte.toString(16).padStart(2, '0')).join(''),
  /** Opens a URL in the system's browser, if the shell allows it. */
  browser: { open: (url: string): void => void window.open(url, '_blank', 'noopener') },
  desktop: true,
});
