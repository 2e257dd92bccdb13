/*
 * Turns phase changes and byte counts into progress messages for one export, all from one shared
 * state. Phases, totals and completion are told at once, while byte counts are thinned out.
 */
import type { BackupProgress } from "@riziro/shared/messages";

const PAUSE_MS = 150;

export type ExportProgress = ReturnType<typeof createExportProgress>;

/** Says how far an export is, not more often than anybody can see. */
export function createExportProgress(tell: (progress: BackupProgress) => void) {
  let [phase, totalBytes, bytesWritten] = ["preparing" as BackupProgress["phase"], 0, 0];
  let last: { at: number; percent: number } | undefined;

  // Stays at 99 until complete() passes 100 itself: 995 of 1000 bytes gives 99. With nothing
  // written and no total yet, 0 / 0 is NaN and becomes 0.
  function report(isForced: boolean, percent = Math.min(99, Math.floor((bytesWritten / totalBytes) * 100) || 0)): void {
    const at = Date.now();
    // A byte count is dropped only when it comes within the pause and leaves the percentage
    // unchanged.
    if (!isForced && last && at - last.at < PAUSE_MS && percent === last.percent) return;
    last = { at, percent };
    tell({ phase, percent, bytesWritten, totalBytes });
  }

  return {
    setPhase(next: BackupProgress["phase"]): void {
      phase = next;
      report(true);
    },
    setTotal(bytes: number): void {
      totalBytes = Math.max(0, bytes);
      report(true);
    },
    onBytes(bytes: number): void {
      // The count is the running total and not an increment, so it replaces the old one.
      bytesWritten = bytes;
      report(false);
    },
    complete(): void {
      phase = "finalizing";
      report(true, 100);
    },
  };
}
