/**
 * Draws a progress bar that is filled by a share of the whole, or wanders while that share is
 * unknown.
 */
interface ProgressProps {
  label: string;
  /** From 0 to 1; null while nobody knows how much there is to do. */
  value: number | null;
  isWarning?: boolean;
}

export function Progress({ label, value, isWarning = false }: ProgressProps) {
  // Values outside the range are clamped, so 1.2 gives 100. For null it stays undefined, which
  // also leaves out `aria-valuenow` and so marks the progress as indeterminate.
  const percent = value === null ? undefined : Math.round(Math.min(1, Math.max(0, value)) * 100);
  return (
    <div
      role="progressbar"
      aria-label={label}
      aria-valuenow={percent}
      className="relative h-1.5 w-full overflow-hidden rounded-full bg-muted"
    >
      <div
        className={`h-full rounded-full ${isWarning ? "bg-warning" : "bg-primary"} transition-[width] ${percent === undefined ? "w-1/3 animate-wander" : ""}`}
        style={{ width: percent === undefined ? undefined : `${percent}%` }}
      />
    </div>
  );
}
