const UNIT = 1024;

/** For numbers that run: always as many digits. */
export function formatSize(bytes: number): string {
  if (bytes < UNIT) return `${Math.round(bytes)} B`;
  if (bytes < UNIT ** 2) return `${(bytes / UNIT).toFixed(1)} KB`;
  if (bytes < UNIT ** 3) return `${(bytes / UNIT ** 2).toFixed(1)} MB`;
  return `${(bytes / UNIT ** 3).toFixed(2)} GB`;
}
