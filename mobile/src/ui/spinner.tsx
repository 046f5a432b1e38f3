/** A loading spinner. Without a `label` it is hidden from screen readers. */
export const Spinner = ({ size = 20, color, label }: { size?: number; color: string; label?: string }) => (
  <span
    className="spinner"
    role={label ? 'status' : undefined}
    aria-label={label}
    aria-hidden={label ? undefined : true}
    style={{ width: size, height: size, color }}
  />
);
