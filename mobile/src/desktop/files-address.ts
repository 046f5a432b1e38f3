const PRIVATE = 'tsr-file://local';
const FILE = 'file://';

/** Returns the URL under which the shell serves a local file to the page. */
export function localUri(path: string): string {
  const slashed = path.replaceAll('\\', '/');
  return `${PRIVATE}${slashed.startsWith('/') ? '' : '/'}${slashed.split('/').map(encodeURIComponent).join('/')}`;
}

export const isLocalUri = (uri: string): boolean => uri.startsWith(`${PRIVATE}/`);

/** Returns the path in a file URL. A plain path is returned unchanged: "#", "?" and "%" may be part of its file name. */
export function localPath(uri: string): string {
  const scheme = [PRIVATE, FILE].find((start) => uri.startsWith(start));
  if (scheme === undefined) return uri;
  const path = decodeURIComponent(uri.slice(scheme.length).replace(/[?#].*$/s, ''));
  return path.replace(/^\/(?=[a-z]:\/)/i, '');
}
