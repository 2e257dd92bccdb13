/*
 * Lists a session's past rewinds in a popover and offers to undo those that are marked undoable.
 * The list lives in the session's records atom: opening the popover reads it anew, and undoRewind
 * does so again after success and failure alike. What is said about a record depends first on its
 * state, then on whether it can be undone, and last on whether it is current and which files have
 * changed since.
 */
import type { RewindRecoverySummary } from "@riziro/shared/messages";
import { useAtomValue, useStore } from "jotai";
import { History } from "lucide-react";
import { useAction } from "../../../lib/use-action";
import { agentStateOf } from "../../../state/agents";
import { formatMessageTime } from "../../../timeline";
import { Button } from "../../../ui/button";
import { IconButton } from "../../../ui/icon-button";
import { Popover } from "../../../ui/popover";
import { Tooltip } from "../../../ui/tooltip";
import { readRecords, undoRewind } from "./rewind-commands";
import { filesInWords, rewindStateOf } from "./rewind-state";

interface RecordProps {
  sessionId: string;
  record: RewindRecoverySummary;
}

/** The rewinds that a session has had. One that has had none shows no button. */
export function RewindRecords({ sessionId }: { sessionId: string }) {
  const store = useStore();
  const records = useAtomValue(rewindStateOf(sessionId).records);
  // With no records there is no popover to open and so no read from here; the first records have
  // to arrive by another read, such as the one that follows a rewind.
  if (records.length === 0) return null;
  return (
    <Popover
      label="回退记录"
      align="end"
      isList
      onOpenChange={(isOpen) => isOpen && void readRecords(store, sessionId)}
      trigger={<IconButton label="回退记录" tooltipSide="bottom" icon={<History />} />}
    >
      <h2 className="px-3 pt-3 pb-1 text-control font-medium">回退记录</h2>
      <ul className="min-h-0 divide-y divide-line overflow-y-auto px-3 pb-1 text-control">
        {records.map((record) => (
          <li key={record.recoveryId} className="flex items-center gap-3 py-2">
            <div className="min-w-0 flex-1 wrap-anywhere">
              {record.summary}
              <p className="text-caption text-muted-foreground tabular-nums">
                {[formatMessageTime(record.createdAt), remarkOn(record)].filter(Boolean).join(" · ")}
              </p>
            </div>
            {record.undoable && <UndoButton sessionId={sessionId} record={record} />}
          </li>
        ))}
      </ul>
    </Popover>
  );
}

function remarkOn(record: RewindRecoverySummary): string | undefined {
  const { state, undoable } = record;
  // States other than committed have one fixed remark. A record with an unfinished undo can still
  // be undoable, and then has its button beside the remark.
  if (state !== "committed") return { undone: "已撤销", unfinished: "未完成", "undo-unfinished": "撤销未完成" }[state];
  return undoable ? leftAsTheyAre(record) : whyFinal(record);
}

/** Why a rewind cannot be undone any more. */
export const whyFinal = ({ isCurrent, changedFiles }: RewindRecoverySummary): string =>
  isCurrent && !changedFiles ? "这次回退不能撤销" : "不能再撤销：会话和文件之后都有了变化";

/** What an undo would not bring back. */
export function leftAsTheyAre({ isCurrent, changedFiles = [] }: RewindRecoverySummary): string | undefined {
  // Conditions that do not hold leave false or undefined behind, which the filter below drops.
  const words = [
    !isCurrent && "对话已经继续，只能找回文件",
    changedFiles.length > 0 && `${filesInWords(changedFiles)}之后又改过，会保持不变`,
  ];
  // With neither part the join is empty and becomes undefined, so the row shows the time without a
  // trailing dot. If the conversation has moved on and one file has changed, both parts appear.
  return words.filter(Boolean).join("；") || undefined;
}

export function UndoButton({ sessionId, record }: RecordProps) {
  const store = useStore();
  // The agent's own work blocks an undo, apart from the busy state of the undo itself.
  const isBusy = useAtomValue(agentStateOf(sessionId).isBusy);
  // undoRewind passes its failure on to its caller, so it is handled here. While another rewind
  // request of the session runs, it ends without doing anything.
  const undo = useAction("撤销失败", () => undoRewind(store, sessionId, record));
  return (
    <Tooltip text={record.isCurrent ? "撤销这次回退" : "文件回到这次回退之前，对话不变"}>
      <Button size="small" disabled={isBusy} isBusy={undo.isBusy} onClick={() => undo.run()}>
        {record.state === "undo-unfinished" ? "继续撤销" : record.isCurrent ? "撤销" : "找回文件"}
      </Button>
    </Tooltip>
  );
}
