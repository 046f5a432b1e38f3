import { toUtf8 } from './sodium';

export const MAX_FILE_NAME_BYTES = 255;
export const FALLBACK_FILE_NAME = 'file';

export const utf8Length = (text: string): number => toUtf8(text).length;

/** Returns the longest start of the text that fits into `most` bytes of UTF-8, without splitting a character. */
export function truncateUtf8(text: string, most: number): string {
  let bytes = 0;
  let end = 0;
  for (const character of text) {
    bytes += utf8Length(character);
    if (bytes > most) break;
    end += character.length;
  }
  return text.slice(0, end);
}

/** Removes direction marks from a received file name or link text: after such a mark, "fdp.exe" is displayed as "exe.pdf". */
export const withoutDirectionMarks = (name: string): string => name.replace(/[\u202A-\u202E\u2066-\u2069]/g, '');

const IMAGE_ENDINGS: Readonly<Record<string, string>> = {
  'image/png': 'png',
  'image/jpeg': 'jpg',
  'image/gif': 'gif',
  'image/webp': 'webp',
};

export const isImageType = (type: string): boolean => Object.hasOwn(IMAGE_ENDINGS, type);

/** Returns the file name under which a picked photo is sent. `n` numbers the photos without a name. */
export function photoName(name: string | null | undefined, type: string, n: number): string {
  // The picker hands a HEIC photo over as JPEG, but keeps its name.
  if (name) return type === 'image/jpeg' ? name.replace(/\.hei[cf]$/i, '.jpg') : name;
  return `photo-${n}.${isImageType(type) ? IMAGE_ENDINGS[type] : 'jpg'}`;
}

/** Returns a received thumbnail only if it is an embedded JPEG, the only kind that is displayed. */
export const safeThumb = (value: unknown): string | null =>
  typeof value === 'string' && value.startsWith('data:image/jpeg;base64,') ? value : null;

export function insideFolder(uri: string, folder: string): boolean {
  const prefix = folder.endsWith('/') ? folder : `${folder}/`;
  if (!uri.startsWith(prefix) || uri.length === prefix.length) return false;
  try {
    return !decodeURIComponent(uri.slice(prefix.length))
      .split('/')
      .some((segment) => segment === '.' || segment === '..');
  } catch {
    return false;
  }
}
