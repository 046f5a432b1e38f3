import { ICON_PATHS, type IconName, type IconShape } from './icon-paths';

export type { IconName } from './icon-paths';

function Shape({ shape }: { shape: IconShape }) {
  if ('d' in shape) return <path d={shape.d} />;
  if ('c' in shape) return <circle cx={shape.c[0]} cy={shape.c[1]} r={shape.c[2]} />;
  if ('e' in shape) return <ellipse cx={shape.e[0]} cy={shape.e[1]} rx={shape.e[2]} ry={shape.e[3]} />;
  const [x, y, width, height, rx] = shape.r;
  return <rect x={x} y={y} width={width} height={height} rx={rx} />;
}

export interface IconProps {
  name: IconName;
  size?: number;
  color: string;
  strokeWidth?: number;
}

/** An outline icon. It is hidden from screen readers and ignores the pointer: both are handled by the control around it. */
export const Icon = ({ name, size = 20, color, strokeWidth = 1.8 }: IconProps) => (
  <svg
    aria-hidden
    width={size}
    height={size}
    viewBox="0 0 24 24"
    fill="none"
    stroke={color}
    strokeWidth={strokeWidth}
    strokeLinecap="round"
    strokeLinejoin="round"
    style={{ flex: 'none', pointerEvents: 'none' }}
  >
    {ICON_PATHS[name].map((shape, at) => (
      <Shape key={at} shape={shape} />
    ))}
  </svg>
);
