import type { FormattedText } from './segments';

export interface TdFile {
  id: number;
  /** 0 while it isn't known. */
  size?: number;
  expected_size?: number;
}

export interface TdPhotoSize {
  type: string;
  width: number;
  photo: TdFile;
}

/** Type "i" is the original picture on the sender's device. It can't be downloaded. */
export const isOriginal = ({ type }: Pick<TdPhotoSize, 'type'>): boolean => type === 'i';

/** Returns the smallest size that is at least `width` wide, or the largest one. */
export function bestPhoto<Size extends Pick<TdPhotoSize, 'width' | 'type'>>(sizes: readonly Size[], width: number): Size | null {
  const fetchable = sizes.filter((size) => !isOriginal(size));
  const ascending = (fetchable.length > 0 ? fetchable : sizes).toSorted((one, other) => one.width - other.width);
  return ascending.find((size) => size.width >= width) ?? ascending.at(-1) ?? null;
}

/** Returns a formatted text as one line of at most `limit` characters. */
export const plainText = (formatted: FormattedText | null | undefined, limit = 160): string =>
  (formatted?.text ?? '').replace(/\s+/g, ' ').trim().slice(0, limit);
