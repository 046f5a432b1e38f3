/** Something is under way. Named for screen readers by what stands around it, or by `label`. */
export const Spinner = ({ size = 20, color, label }: { size?: number; color: string; label?: string }) => (
  <span
    className="spinner"
    role={label ? 'status' : undefined}
    aria-label={label}
    aria-hidden={label ? undefined : true}
    style={{ width: size, height: size, color }}
  />
);
