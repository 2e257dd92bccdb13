/** "12.0s", "3m 4s", "2h 5m". */
export function formatTaskDuration(seconds: number): string {
  if (seconds < 60) return `${seconds.toFixed(1)}s`;
  const whole = Math.round(seconds);
  const minutes = Math.floor(whole / 60);
  const joined = (large: string, small: number, unit: string) => (small > 0 ? `${large} ${small}${unit}` : large);
  return minutes < 60
    ? joined(`${minutes}m`, whole % 60, "s")
    : joined(`${Math.floor(minutes / 60)}h`, minutes % 60, "m");
}

export const shortTaskId = (id: string): string => (id.length > 8 ? `${id.slice(0, 8)}...` : id);

/** As a terminal would leave it: a line that was written over, a progress bar for example, shows its last form. */
export const asTerminalLeavesIt = (output: string): string =>
  output
    .split("\n")
    .map((line) => line.split("\r").findLast(Boolean) ?? "")
    .join("\n");

/** The system names a program by its whole path, and a chip has room for little else. */
export const withoutProgramFolder = (command: string): string =>
  command.replace(/^"[^"]*[\\/]([^"]*)"|^(?:[a-z]:)?[\\/]\S*[\\/]/i, "$1");
