/**
 * Writes a byte count in steps of 1024, or an empty text for counts that are missing, negative or
 * not finite.
 */
const units = ["B", "KB", "MB", "GB", "TB"];

export function formatFileSize(bytes: number | undefined): string {
  if (bytes === undefined || !Number.isFinite(bytes) || bytes < 0) return "";
  if (bytes < 1024) return `${bytes} B`;
  let [value, unit] = [bytes, 0];
  // 1536 becomes 1.5 KB; TB is the last step, however large the value.
  while (value >= 1024 && unit < units.length - 1) [value, unit] = [value / 1024, unit + 1];
  return `${value < 10 ? value.toFixed(1) : Math.round(value)} ${units[unit]}`;
}
