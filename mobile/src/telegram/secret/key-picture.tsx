const COLORS = ['#ffffff', '#d5e6f3', '#2d5775', '#2f99c9'] as const;
/** The cells in a row. All Telegram apps draw the same picture, so that two people can compare it. */
const SIDE = 12;

const bytesOf = (base64: string): number[] => Array.from(atob(base64), (letter) => letter.charCodeAt(0));

/** Each byte holds four cells, the lowest bits first. The cells fill the rows from the top. */
function gridOf(bytes: readonly number[], side: number): number[][] {
  const cells = bytes.flatMap((byte) => [byte & 3, (byte >> 2) & 3, (byte >> 4) & 3, byte >> 6]);
  return Array.from({ length: side }, (_, row) => Array.from({ length: side }, (_, column) => cells[row * side + column] ?? 0));
}

/** Returns a short form of the key: 8 by 8 cells from its first 16 bytes. */
export const keyGrid = (keyHash: string): number[][] => gridOf(bytesOf(keyHash).slice(0, 16), 8);

export interface KeyPictureProps {
  /** The 36 bytes of the key's hash, in base64. */
  keyHash: string;
  label: string;
  size?: number;
}

/** The picture of a secret chat's key. If both sides see the same picture, nobody is intercepting the chat. */
export const KeyPicture = ({ keyHash, label, size = 192 }: KeyPictureProps) => (
  <svg role="img" aria-label={label} width={size} height={size} viewBox={`0 0 ${SIDE} ${SIDE}`} shapeRendering="crispEdges">
    {gridOf(bytesOf(keyHash), SIDE).flatMap((row, y) =>
      row.map((cell, x) => <rect key={`${x} ${y}`} x={x} y={y} width={1} height={1} fill={COLORS[cell]} />),
    )}
  </svg>
);
