import { useMemo } from 'react';
import { encode } from 'uqr';
import { MEDIA } from './tokens';

/** One path for all dark modules: a run of them in a row is one stroke. */
function modules(value: string): { size: number; path: string } | null {
  try {
    const { data, size } = encode(value, { ecc: 'M', border: 1 });
    const rows = data.map((row) => row.map((dark) => (dark ? '1' : '0')).join(''));
    const runs = rows.flatMap((row, y) =>
      [...row.matchAll(/1+/g)].map(({ 0: { length }, index }) => `M${index} ${y}h${length}v1h-${length}z`),
    );
    return { size, path: runs.join('') };
  } catch {
    return null;
  }
}

/** A QR code on its light field, whatever the theme; nothing when the text is too long for one. The text itself must stand beside it. */
export function QrCode({ value, size = 240 }: { value: string; size?: number }) {
  const code = useMemo(() => modules(value), [value]);
  if (!code) return null;
  return (
    <svg
      aria-hidden
      data-testid="qr-code"
      width={size}
      height={size}
      viewBox={`0 0 ${code.size} ${code.size}`}
      shapeRendering="crispEdges"
      style={{ flex: 'none', backgroundColor: MEDIA.qr }}
    >
      <path d={code.path} />
    </svg>
  );
}
