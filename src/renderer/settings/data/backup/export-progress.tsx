/*
 * Shows one of three things from two shared atoms: the progress of the running export with a
 * cancel button, the error of the last one, or its file with size and warnings. A running export
 * takes precedence over an outcome, and with neither the component renders nothing. It does not
 * write to the atoms itself, so after a cancel the display changes only when they do.
 */
import { sizeText } from "@riziro/shared";
import type { BackupProgress } from "@riziro/shared/messages";
import { useAtomValue } from "jotai";
import { CircleCheck } from "lucide-react";
import { desktopAPI } from "../../../lib/desktop-api";
import { useAction } from "../../../lib/use-action";
import { exportOutcomeAtom, runningExportAtom } from "../../../state/backup/export";
import { Button } from "../../../ui/button";
import { Progress } from "../../../ui/progress";
import { StatusNotice } from "../../../ui/status-notice";
import { ThingsToKnow } from "../../../ui/things-to-know";

/**
 * Typed as a `Record` over the phases, so a new phase without a text here fails to compile.
 */
const phases: Record<BackupProgress["phase"], string> = {
  preparing: "正在准备…",
  packing: "正在打包…",
  encrypting: "正在加密并写完…",
  finalizing: "正在写完…",
};

/** How far the export is, and what has come of the last one. */
export function ExportProgress() {
  const running = useAtomValue(runningExportAtom);
  const outcome = useAtomValue(exportOutcomeAtom);
  const cancel = useAction("没能取消导出", async () => {
    if (running) await desktopAPI.migrationCancelExport(running.taskId);
  });
  if (running?.progress) {
    // With a `totalBytes` of 0 the second size is left out and the bar gets null instead of a
    // fraction; otherwise a `percent` of 42 becomes 0.42.
    const { phase, percent, bytesWritten, totalBytes } = running.progress;
    return (
      <div role="status" className="flex flex-col gap-2 px-4 py-3 text-control">
        <div className="flex items-center gap-3">
          <span className="flex-1">{phases[phase]}</span>
          <span aria-live="off" className="text-caption text-muted-foreground tabular-nums">
            {sizeText(bytesWritten)}
            {totalBytes > 0 && ` / ${sizeText(totalBytes)}`}
          </span>
          <Button size="small" isBusy={cancel.isBusy} onClick={cancel.run}>
            取消
          </Button>
        </div>
        <Progress label="导出进度" value={totalBytes > 0 ? percent / 100 : null} />
      </div>
    );
  }
  // An export that has started but not reported progress also ends here, which keeps the previous
  // outcome from showing as if it were the new one.
  if (!outcome || running) return null;
  if (!outcome.success) return <StatusNotice message={outcome.error} />;
  const { filePath, bytes, encrypted, warnings = [] } = outcome;
  return (
    <div role="status" className="flex flex-col gap-2 px-4 py-3 text-control">
      <div className="flex items-start gap-2">
        <CircleCheck aria-hidden className="mt-0.5 size-4 shrink-0 text-success" />
        <div className="min-w-0 flex-1">
          <p>
            已导出 {sizeText(bytes)}
            {encrypted && "，已加密"}
          </p>
          <p className="text-caption wrap-anywhere text-muted-foreground select-text">{filePath}</p>
        </div>
        <Button size="small" onClick={() => void desktopAPI.showItemInFolder(filePath)}>
          打开所在文件夹
        </Button>
      </div>
      <ThingsToKnow texts={warnings} />
    </div>
  );
}
