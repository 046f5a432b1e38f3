const COLORS = ['#ffffff', '#d5e6f3', '#2d5775', '#2f99c9'] as const;
/** As every Telegram app draws it: two people compare what they see. */
const SIDE = 12;

const bytesOf = (base64: string): number[] => Array.from(atob(base64), (letter) => letter.charCodeAt(0));

/** Four cells to a byte, its lowest bits first, in rows from the top. */
function gridOf(bytes: readonly number[], side: number): number[][] {
  const cells = bytes.flatMap((byte) => [byte & 3, (byte >> 2) & 3, (byte >> 4) & 3, byte >> 6]);
  return Array.from({ length: side }, (_, row) => Array.from({ length: side }, (_, column) => cells[row * side + column] ?? 0));
}

/** A short form of the key: 8 by 8 cells from its first 16 bytes. */
export const keyGrid = (keyHash: string): number[][] => gridOf(bytesOf(keyHash).slice(0, 16), 8);

export interface KeyPictureProps {
  /** The 36 bytes that stand for the key, in base64. */
  keyHash: string;
  label: string;
  size?: number;
}

/** The picture of a secret chat's key: the same on both sides unless somebody stands between them. */
export const KeyPicture = ({ keyHash, label, size = 192 }: KeyPictureProps) => (
  <svg role="img" aria-label={label} width={size} height={size} viewBox={`0 0 ${SIDE} ${SIDE}`} shapeRendering="crispEdges">
    {gridOf(bytesOf(keyHash), SIDE).flatMap((row, y) =>
      row.map((cell, x) => <rect key={`${x} ${y}`} x={x} y={y} width={1} height={1} fill={COLORS[cell]} />),
    )}
  </svg>
);
