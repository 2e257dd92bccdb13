/*
 * Shows the output of one task and keeps it current while the task runs. `useTaskOutput` reads
 * from the host until the output is complete, a read fails or the dialog goes. The text then
 * passes through `asTerminalLeavesIt` to `FollowedOutput`, which decides between following the end
 * and holding still for a reader.
 */
import type { BackgroundTaskStatus, TaskOutput } from "@riziro/shared/messages";
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import type { ShownTaskOutput } from "../../../state/agents";
import { focusHome } from "../../../state/keys";
import { Dialog } from "../../../ui/dialog";
import { Spinner } from "../../../ui/spinner";
import { asTerminalLeavesIt } from "./task-figures";

/** As much as can be laid out anew each second without the window noticing. */
const SHOWN_CHARACTERS = 60_000;
const READ_EVERY_MS = 1_000;
const STATES: Record<BackgroundTaskStatus, string> = {
  running: "运行中",
  completed: "已完成",
  failed: "失败",
  stopped: "已停止",
};

export function TaskOutputDialog({ sessionId, taskId, title, onClose }: ShownTaskOutput & { onClose(): void }) {
  const { read, failure } = useTaskOutput(sessionId, taskId);
  // Absent parts are undefined, empty or false and are filtered out before joining, so no stray
  // separator appears.
  const facts = read && [`任务状态：${STATES[read.status]}`, read.summary, read.isTruncated && "只显示输出的末尾"];
  return (
    <Dialog
      isOpen
      size="large"
      title={title || "Shell 后台任务输出"}
      description={facts?.filter(Boolean).join(" · ")}
      onClose={onClose}
      // The button that opened it goes when the task ends.
      onClosed={() => document.activeElement === document.body && focusHome()}
    >
      {failure ? (
        <div role="alert">
          <p className="text-danger">{failure}</p>
          <p className="mt-1 text-muted-foreground">只保留最近几个任务的输出，退出 Riziro 后不再保留。</p>
        </div>
      ) : read ? (
        <FollowedOutput text={asTerminalLeavesIt(read.output)} />
      ) : (
        <p className="flex items-center gap-2 text-muted-foreground">
          <Spinner />
          正在读取任务输出
        </p>
      )}
    </Dialog>
  );
}

/**
 * The end of the output stays in sight as it grows. While somebody reads further up, or has marked something, it stands
 * still.
 */
function FollowedOutput({ text }: { text: string }) {
  const box = useRef<HTMLPreElement>(null);
  // The text as it was when the reader took hold; undefined while the box follows the output.
  const [held, setHeld] = useState<string>();
  // Runs before the browser paints, so new text is never seen at the old scroll position. It also
  // runs on release, which jumps to the newest end.
  useLayoutEffect(() => {
    if (held === undefined) box.current!.scrollTop = box.current!.scrollHeight;
  }, [text, held]);

  function noteReader(): void {
    const { scrollHeight, scrollTop, clientHeight } = box.current!;
    // A small distance still counts as the end. With a height of 1000 and 400 visible, a scroll
    // position of 595 leaves 5 and follows; 580 leaves 20 and holds.
    const isReading = scrollHeight - scrollTop - clientHeight > 8 || getSelection()?.isCollapsed === false;
    // The first held text is kept through further scrolling. `??` matters here, since an empty
    // output can be held as well.
    setHeld((before) => (isReading ? (before ?? text) : undefined));
  }

  // Pressing holds the text at once, before a selection exists, so that it cannot change under the
  // pointer. The click afterwards lets go if nothing was marked and the end is in view.
  return (
    <pre
      ref={box}
      tabIndex={0}
      aria-label="任务输出"
      onScroll={noteReader}
      onPointerDown={() => setHeld((before) => before ?? text)}
      onClick={noteReader}
      className="h-[55vh] overflow-y-auto rounded-md bg-field-hover px-3 py-2 font-mono text-caption wrap-anywhere whitespace-pre-wrap select-text"
    >
      {(held ?? text) || <span className="text-muted-foreground">暂无可用输出</span>}
    </pre>
  );
}

function useTaskOutput(sessionId: string, taskId: string) {
  const [state, setState] = useState<{ read?: TaskOutput; failure?: string }>({});
  useEffect(() => {
    // Cleared on unmount or a change of task: an answer still under way is then ignored and starts
    // no new timer.
    let isWanted = true;
    let timer: number | undefined;
    async function readAgain(): Promise<void> {
      try {
        const read = await desktopAPI.getTaskOutput({ sessionId, taskId, tail: SHOWN_CHARACTERS });
        if (!isWanted) return;
        setState({ read });
        // Set only after an answer, so slow reads never overlap: the second counts from the end of
        // one read to the start of the next.
        if (!read.isComplete) timer = window.setTimeout(() => void readAgain(), READ_EVERY_MS);
      } catch (error) {
        // Takes the place of any output read before, and ends the reading, as no timer follows.
        if (isWanted) setState({ failure: failureText(error, "读取任务输出失败") });
      }
    }
    void readAgain();
    return () => {
      isWanted = false;
      clearTimeout(timer);
    };
  }, [sessionId, taskId]);
  return state;
}
