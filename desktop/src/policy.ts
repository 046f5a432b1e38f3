/** Instagram serves its pictures and videos from these. */
const MEDIA_HOSTS = ['cdninstagram.com', 'fbcdn.net'];
/** And pictures of customers' messages from here too. */
const PICTURE_HOSTS = [...MEDIA_HOSTS, 'fbsbx.com'];

const under = (domains: readonly string[]) => domains.map((domain) => `https://*.${domain}`).join(' ');

/** The page's content policy. The build writes it into the start page, and the app scheme sends it with every file. */
export function cspFor(host: string): string {
  if (typeof host !== 'string' || !/^[a-z0-9.-]+(:[0-9]+)?$/i.test(host))
    throw new Error(`cspFor takes a host, not ${JSON.stringify(host)}`);
  return [
    "default-src 'none'",
    // Argon2id at its moderate limit runs only as WebAssembly: without this no key could be unlocked.
    "script-src 'self' 'wasm-unsafe-eval'",
    // Styles set by script need no permission. Written into the page, one could read a password as it is typed.
    "style-src 'self'",
    // A picture from anywhere else would tell its sender who saw it, when and from where.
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
