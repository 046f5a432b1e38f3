const PRIVATE = 'tsr-file://local';
const FILE = 'file://';

/** The address under which the shell serves one of the page's own files. */
export function localUri(path: string): string {
  const slashed = path.replaceAll('\\', '/');
  return `${PRIVATE}${slashed.startsWith('/') ? '' : '/'}${slashed.split('/').map(encodeURIComponent).join('/')}`;
}

export const isLocalUri = (uri: string): boolean => uri.startsWith(`${PRIVATE}/`);

/** The path in an address. A plain path stays as it is: "#", "?" and "%" are letters of a file's name there. */
export function localPath(uri: string): string {
  const scheme = [PRIVATE, FILE].find((start) => uri.startsWith(start));
  if (scheme === undefined) return uri;
  const path = decodeURIComponent(uri.slice(scheme.length).replace(/[?#].*$/s, ''));
  return path.replace(/^\/(?=[a-z]:\/)/i, '');
}
