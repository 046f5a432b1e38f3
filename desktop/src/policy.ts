/** Instagram's hosts for pictures and videos. */
const MEDIA_HOSTS = ['cdninstagram.com', 'fbcdn.net'];
/** Pictures in customers' messages may also come from "fbsbx.com". */
const PICTURE_HOSTS = [...MEDIA_HOSTS, 'fbsbx.com'];

const under = (domains: readonly string[]) => domains.map((domain) => `https://*.${domain}`).join(' ');

/** The page's Content-Security-Policy. The build writes it into the start page, and the `app:` scheme sends it with every file. */
export function cspFor(host: string): string {
  if (typeof host !== 'string' || !/^[a-z0-9.-]+(:[0-9]+)?$/i.test(host))
    throw new Error(`cspFor takes a host, not ${JSON.stringify(host)}`);
  return [
    "default-src 'none'",
    // Argon2id with its moderate limits runs only as WebAssembly: without this, no key could be unlocked.
    "script-src 'self' 'wasm-unsafe-eval'",
    // No inline styles: an injected one could read a password while it is typed. Scripts may still set styles.
    "style-src 'self'",
    // A picture from any other host would tell its sender who saw it, when and from where.
    `img-src 'self' tsr-file: data: blob: ${under(PICTURE_HOSTS)}`,
    `media-src 'self' tsr-file: blob: ${under(MEDIA_HOSTS)}`,
    "font-src 'self' data:",
    `connect-src 'self' wss://${host} https://${host} blob:`,
    "worker-src 'self' blob:",
    'frame-src https:',
    "base-uri 'none'",
    "form-action 'none'",
    "object-src 'none'",
  ].join('; ');
}
