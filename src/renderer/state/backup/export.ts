/** The export that this window has begun. It goes on when the settings close. */
import type { BackupExportOptions, BackupExportResult, BackupMode, BackupProgress } from "@riziro/shared/messages";
import { atom } from "jotai";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { toast } from "../../lib/toast";
import { draftsAtoms } from "../sessions/session-atoms";
import { settingsOpenAtom } from "../settings/settings-dialog";

type Finished = Extract<BackupExportResult, { success: true }>;
type ExportOutcome = Finished | { success: false; error: string };

export const runningExportAtom = atom<{ taskId: string; progress?: BackupProgress } | null>(null);
export const exportOutcomeAtom = atom<ExportOutcome | null>(null);

type ExportWish = Omit<BackupExportOptions, "outputPath" | "taskId"> & { mode: BackupMode };

/** Asks where to, and resolves with true when the package is there. */
export const startExportAtom = atom(null, async (get, set, wish: ExportWish): Promise<boolean> => {
  // One export at a time: a second call answers false and leaves the first one's state alone. No
  // await lies between this check and the set below, so two quick clicks cannot both get through.
  if (get(runningExportAtom)) return false;
  const taskId = crypto.randomUUID();
  set(exportOutcomeAtom, null);
  set(runningExportAtom, { taskId });
  // Progress of other tasks is passed over. The subscription ends in the finally block, whichever
  // way the export goes.
  const ignore = desktopAPI.onMigrationProgress((progress) => {
    if (progress.taskId === taskId) set(runningExportAtom, { taskId, progress });
  });
  try {
    const outputPath = await desktopAPI.migrationSaveFileDialog(wish.mode);
    // Without a path nothing is exported. The outcome stays null, as cleared above, and no notice
    // appears.
    if (!outputPath) return false;
    // In other modes this is false, and spreading false adds nothing. The maps become plain
    // objects keyed by their entries' keys.
    const drafts = wish.mode === "personal" && {
      drafts: { chat: Object.fromEntries(get(draftsAtoms.chat)), agent: Object.fromEntries(get(draftsAtoms.agent)) },
    };
    const result = await desktopAPI.migrationExportV2({ ...wish, ...drafts, outputPath, taskId });
    if (!result.success) return false;
    set(exportOutcomeAtom, result);
    // With the settings closed a notice tells of the result; the outcome atom is set either way.
    if (!get(settingsOpenAtom)) toast.success("导出完成", { description: result.filePath });
    return true;
  } catch (error) {
    const message = failureText(error, "导出失败");
    set(exportOutcomeAtom, { success: false, error: message });
    if (!get(settingsOpenAtom)) toast.error("导出失败", { description: message });
    return false;
  } finally {
    ignore();
    set(runningExportAtom, null);
  }
});
