import type { FormattedText } from './segments';

export interface TdFile {
  id: number;
  /** 0 while it isn't known. */
  size?: number;
  expected_size?: number;
}

export interface TdPhotoSize {
  width: number;
  photo: TdFile;
}

/** The smallest size that is at least so wide, else the largest. */
export function bestPhoto<Size extends Pick<TdPhotoSize, 'width'>>(sizes: readonly Size[], width: number): Size | null {
  const ascending = sizes.toSorted((one, other) => one.width - other.width);
  return ascending.find((size) => size.width >= width) ?? ascending.at(-1) ?? null;
}

/** A formatted text as one line of at most so many characters. */
export const plainText = (formatted: FormattedText | null | undefined, limit = 160): string =>
  (formatted?.text ?? '').replace(/\s+/g, ' ').trim().slice(0, limit);
