import { useAtomValue } from "jotai";
import { CircleAlert } from "lucide-react";
import { memo, type ReactNode } from "react";
import { pluginToolTitlesAtom } from "../../state/plugins/plugins";
import { Spinner } from "../../ui/spinner";
import { FilePreviewChip } from "./file-preview-chip";
import { Arrow, stepIndent, stepLine } from "../message/step-line";
import { useOpened } from "../message/use-opened";
import { decisionOn, gistOf, hasFailed } from "./call-outcome";
import { changesFiles, fileChangeOf } from "./file-change";
import { taskSummaryOf } from "./task-results";
import type { ToolCall } from "./tool-call";
import { RunningOutput } from "./plain-output";
import { isShell, toolDisplay } from "./tool-display";
import { hasCard, toolCard, ToolResultView } from "./tool-result-view";

/** An edit up to this many lines shows unasked: it is what the reader most wants to check. */
const shortChange = 24;

interface ToolRowProps {
  /** Under it is remembered whether the reader has opened it. */
  id: string;
  call: ToolCall;
  /** What the user has called a tool of their own. */
  ownName?: string;
  /** The reply to which the call belongs is still being written, so a result may come. */
  isLive: boolean;
  /** The call does not begin before the person has answered, about it or about a call before it. */
  waits?: "asking" | "behind";
  /** Stands beside the line. */
  action?: ReactNode;
  /** Shown above its card: the steps of the sub-agent that the call has started. */
  children?: ReactNode;
}

/** One call in one line, with the gist of what came of it; it opens into the card of its result. */
export const ToolRow = memo(function ToolRow({ id, call, ownName, isLive, waits, action, children }: ToolRowProps) {
  const { toolName, isDone, isError } = call;
  const change = changesFiles(toolName) && isDone && !isError ? fileChangeOf(call) : undefined;
  const isShort = toolName !== "Write" && change !== undefined && change.lines.length <= shortChange;
  const isQuestion = toolName === "AskUserQuestion";
  const isAtWork = isLive && !isDone && Boolean(children);
  const { isOpen, toggle } = useOpened(id, isShort || isAtWork || (isQuestion && (isDone || !isLive)));
  const canOpen = hasCard(call) || Boolean(children);
  const decision = decisionOn(call);
  const summary = taskSummaryOf(call);
  const gist = !isOpen && gistOf(call);
  return (
    <div data-tool={toolName} data-tool-use-id={call.id} className={isLive ? "animate-appear" : undefined}>
      <div className="group/row flex items-center gap-1">
        <button
          type="button"
          disabled={!canOpen}
          aria-expanded={canOpen ? isOpen : undefined}
          onClick={({ currentTarget }) => toggle(currentTarget)}
          className={stepLine}
        >
          <ToolLabel call={call} ownName={ownName} isRunning={isLive && !isDone && !waits} />
          {waits === "asking" && <span className="shrink-0 text-caption text-warning">等待答复</span>}
          {waits === "behind" && !isDone && <span className="shrink-0 text-caption">排队中</span>}
          {summary && <span className="min-w-0 truncate text-caption tabular-nums">· {summary}</span>}
          {decision && <span className="shrink-0 text-caption">{decision}</span>}
          {change && change.added > 0 && <span className="text-caption text-success">+{change.added}</span>}
          {change && change.removed > 0 && <span className="text-caption text-danger">−{change.removed}</span>}
          {/* The reply was stopped or broke off, and no result will come any more. */}
          {!isDone && !isLive && <span>{isQuestion ? "（未回答）" : "（未完成）"}</span>}
          {canOpen && <Arrow isOpen={isOpen} />}
        </button>
        {isDone && <FilePreviewChip call={call} />}
        {action}
      </div>
      {gist && <p className="-mt-0.5 mb-1 truncate pl-5.5 font-mono text-caption text-muted-foreground">{gist}</p>}
      {isLive && !isDone && !isOpen && isShell(toolName) && <RunningOutput id={call.id} />}
      {isOpen && children && <div className={`mb-1 ${stepIndent}`}>{children}</div>}
      {isOpen && hasCard(call) && (
        <div className={`mt-0.5 mb-2 ml-5.5 ${toolCard}`}>
          <ToolResultView call={call} />
        </div>
      )}
    </div>
  );
});

export function ToolLabel({
  call,
  ownName,
  isRunning,
}: Pick<ToolRowProps, "call" | "ownName"> & { isRunning: boolean }) {
  const titles = useAtomValue(pluginToolTitlesAtom);
  const { Icon, deed, subject, isCode } = toolDisplay(call, ownName ?? titles.get(call.toolName));
  const restingIcon = hasFailed(call) ? (
    <CircleAlert role="img" aria-label="失败" className="text-danger" />
  ) : (
    <Icon aria-hidden />
  );
  return (
    <>
      {isRunning ? <Spinner /> : restingIcon}
      <span className="min-w-0 truncate">
        {isRunning ? `正在${deed}` : deed}
        {subject && "："}
        <span className={`text-foreground ${isCode ? "font-mono text-caption" : ""}`}>{subject}</span>
      </span>
    </>
  );
}
