import { useMemo } from 'react';
import { encode } from 'uqr';
import { MEDIA } from './tokens';

/** One SVG path for all dark modules. Each horizontal run of them is one rectangle. */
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

/**
 * A QR code on a light background, whatever the theme; nothing if the text is too long. Show the text beside it: screen readers skip the
 * code.
 */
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
