import { bridge, type FileRequest, type ProxyResponse, type StoreScope } from './bridge';

type IgRequest = Pick<FileRequest, 'method' | 'url'> & Partial<FileRequest>;

/** The shell refuses every host that isn't Instagram's. */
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

/** What the Instagram core takes from the device. */
export const nativeIgPlatform = () => ({
  plain: items('plain'),
  secret: items('secret'),
  randomId: (): string => Array.from(crypto.getRandomValues(new Uint8Array(8)), (byte) => byte.toString(16).padStart(2, '0')).join(''),
  /** Opens in the system's browser, under the shell's rules. */
  browser: { open: (url: string): void => void window.open(url, '_blank', 'noopener') },
  desktop: true,
});
