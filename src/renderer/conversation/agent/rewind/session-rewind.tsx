/*
 * Renders a session's rewind from jotai atoms looked up by session id: a dialog while one is being
 * asked for, and a line with undo, resume or dismiss for the current record. The effects call
 * readRecords and drop its promise, so what shows here changes through those atoms. CurrentRewind
 * picks one of two line components by the record's state and passes both the same props.
 */
import type { RewindRecoverySummary } from "@riziro/shared/messages";
import { useAtom, useAtomValue, useStore } from "jotai";
import { Undo2, X } from "lucide-react";
import { lazy, Suspense, useEffect } from "react";
import { useAction } from "../../../lib/use-action";
import { agentStateOf } from "../../../state/agents";
import { useFilesVersion } from "../../../state/files-version";
import { Button } from "../../../ui/button";
import { IconButton } from "../../../ui/icon-button";
import { Notice } from "../../../ui/notice";
import { keepClear } from "../../../ui/kept-clear";
import { readRecords, startRewind } from "./rewind-commands";
import { leftAsTheyAre, UndoButton, whyFinal } from "./rewind-records";
import { rewindStateOf } from "./rewind-state";

/**
 * Loaded when a dialog first renders; until then the Suspense without a fallback shows nothing in
 * its place.
 */
const RewindDialog = lazy(() => import("./rewind-dialog"));

/** A session's rewind while it is being asked for, and above the composer for as long as nothing has followed it. */
export function SessionRewind({ sessionId }: { sessionId: string }) {
  const store = useStore();
  const state = rewindStateOf(sessionId);
  const rewinding = useAtomValue(state.dialog);
  const current = useAtomValue(state.records).find(({ isCurrent }) => isCurrent);
  const historyEpoch = useAtomValue(agentStateOf(sessionId).historyEpoch);

  // The epoch is not used inside the effect: it is listed so that a new value reads the records
  // again. The void matters, because React would take a returned promise for a cleanup function.
  useEffect(() => void readRecords(store, sessionId), [store, sessionId, historyEpoch]);
  return (
    <>
      {current && <CurrentRewind sessionId={sessionId} record={current} />}
      <Suspense>{rewinding && <RewindDialog sessionId={sessionId} rewinding={rewinding} />}</Suspense>
    </>
  );
}

function CurrentRewind({ sessionId, record }: { sessionId: string; record: RewindRecoverySummary }) {
  const store = useStore();
  // Holds a single id, so dismissing hides this one record, and a later record with another id
  // shows again.
  const [dismissedId, dismiss] = useAtom(rewindStateOf(sessionId).dismissedId);
  const { isBusy: isBusyAtom, history } = agentStateOf(sessionId);
  const isBusy = useAtomValue(isBusyAtom);
  const filesVersion = useFilesVersion();
  // A turn ends the chance to undo, and so does a change to one of the files.
  useEffect(() => store.sub(history, () => void readRecords(store, sessionId)), [store, sessionId, history]);
  useEffect(() => void readRecords(store, sessionId), [store, sessionId, filesVersion]);

  // Stands after the hooks, which React needs in the same order on every render. The effects above
  // therefore keep rereading the records even while the line is hidden.
  if (record.recoveryId === dismissedId || isBusy) return null;
  const Line = record.state === "committed" ? LastRewind : UnfinishedRewind;
  return (
    <div ref={keepClear} className="chat-column shrink-0 pb-2">
      <Line sessionId={sessionId} record={record} onDismiss={() => dismiss(record.recoveryId)} />
    </div>
  );
}

interface LineProps {
  sessionId: string;
  record: RewindRecoverySummary;
  onDismiss(): void;
}

/**
 * The undoable flag decides both the second line of text and the button, so the two cannot
 * disagree.
 */
function LastRewind({ sessionId, record, onDismiss }: LineProps) {
  return (
    <div role="status" className="flex min-h-10 items-center gap-2 rounded-md bg-muted py-1.5 pr-2 pl-3 text-control">
      <Undo2 aria-hidden className="size-4 shrink-0 text-muted-foreground" />
      <p className="min-w-0 flex-1 wrap-anywhere">
        已回退<span className="text-muted-foreground">：{record.summary}</span>
        <span className="block">{record.undoable ? leftAsTheyAre(record) : whyFinal(record)}</span>
      </p>
      {record.undoable && <UndoButton sessionId={sessionId} record={record} />}
      <IconButton size="small" label="不再显示" icon={<X />} onClick={onDismiss} />
    </div>
  );
}

/**
 * Takes every state other than "committed". With "undo-unfinished" the button to continue is left
 * out, and undo is offered if the record is still undoable.
 */
function UnfinishedRewind({ sessionId, record, onDismiss }: LineProps) {
  const store = useStore();
  const { target, mode } = record;
  // Reuses the record's own target and mode, so continuing asks for the same rewind as before.
  const again = useAction("无法回退", () => startRewind(store, sessionId, { intent: "rewind", target, mode }));
  const isUndo = record.state === "undo-unfinished";
  return (
    <Notice
      tone="warning"
      title={isUndo ? "上次撤销回退没有完成" : "上次回退没有完成"}
      actions={
        <>
          {!isUndo && (
            <Button size="small" kind="primary" isBusy={again.isBusy} onClick={() => again.run()}>
              查看并继续回退
            </Button>
          )}
          {record.undoable && <UndoButton sessionId={sessionId} record={record} />}
          <Button size="small" onClick={onDismiss}>
            知道了
          </Button>
        </>
      }
    >
      {mode === "conversation"
        ? "它在中途被打断，对话没有变化。"
        : `它在中途被打断：对话没有变化，文件可能只${isUndo ? "还原" : "回退"}了一部分，但不会有写到一半的文件。`}
    </Notice>
  );
}
