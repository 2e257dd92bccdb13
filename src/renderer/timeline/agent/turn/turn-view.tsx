/*
 * Puts one turn of an agent together: author, steps, task panel, pictures, failure and footer. The
 * messages become steps, the task steps are left to the panel, and the rest is drawn either in
 * groups, as while the turn runs, or as a foldable process followed by the answer. One hook holds
 * that layout still while somebody has scrolled back, and another keeps the last element in its
 * place when the steps above it fold. The footer copies the answer, which is worked out again from
 * the whole messages where the turn holds cut ones.
 */
import type { SDKAssistantMessage } from "@riziro/shared/agent-messages";
import { CircleStop } from "lucide-react";
import { use, useCallback, useLayoutEffect, useMemo, useRef, useState, type RefObject } from "react";
import { TouchedFilesContext } from "../../../attachments";
import { Tooltip } from "../../../ui/tooltip";
import { wholeTextsOf } from "../../../state/agents";
import { MessagePlugins } from "../../../controls/plugins/message-plugins";
import { MessageAuthorRow } from "../../message/author-row";
import { MessageCopyButton } from "../../message/copy-button";
import { messageFooter, shownOnHover } from "../../message/message-frame";
import { useOpened } from "../../message/use-opened";
import { useConversationScroll } from "../../scroller/conversation";
import { useStepVisualizations } from "../../visualizations/turn-visualizations";
import type { AgentActions } from "../agent-timeline-props";
import { collectTouchedPaths } from "../model/changed-files";
import { runFiguresOf } from "../model/run-figures";
import { isTaskStep } from "../model/task-list";
import type { TurnItem } from "../model/timeline-items";
import { foldCountOf, groupSteps, layoutTurn } from "../model/turn-layout";
import { turnSteps, type TurnStep } from "../model/turn-steps";
import { TurnPictures } from "../pictures/turn-pictures";
import { ExternalizedContentNotice } from "../rows/externalized-notice";
import { MessageControlsContext, TurnEndContext } from "../rows/message-controls";
import { ErrorMessage, errorTextOf } from "./error-message";
import { FileChangesSummary } from "./file-changes-summary";
import { PresetProposal } from "./preset-proposal";
import { FoldedSegmentsToggle, ProcessEnd, ProcessHeading } from "./process-heading";
import { RunningGroup } from "./running-group";
import { StepView } from "./step-view";
import { TaskProgressPanel } from "./task-panel";

/**
 * The open state of the fold is kept under this id, and the heading carries it as its scroll
 * anchor, so both have to use the same one.
 */
export const processIdOf = (turn: TurnItem) => `${turn.key}:process`;
export const olderStepsIdOf = (turn: TurnItem) => `${turn.key}:older`;

interface TurnViewProps {
  turn: TurnItem;
  isLive: boolean;
  /** The agent has answered, and its work goes on in the background. */
  isAwaiting: boolean;
  /** Given to the turn that a run is adding to: when the run began. */
  runningSince: number | undefined;
  /** Given to the last turn of a session at rest. */
  actions: AgentActions | undefined;
}

/**
 * While it runs, a turn shows its steps as they come. When it has ended, all but the answer folds into one line. The
 * texts stand in one list throughout, so the answer is not drawn anew and keeps the reader's selection.
 */
export function TurnView({ turn, isLive, isAwaiting, runningSince, actions }: TurnViewProps) {
  const allSteps = useMemo(() => turnSteps(turn, isLive), [turn, isLive]);
  const steps = useMemo(() => allSteps.filter((step) => !isTaskStep(step)), [allSteps]);
  const drawnBy = useStepVisualizations(steps);
  const { process, answer } = useMemo(() => layoutTurn(steps), [steps]);
  const { foldCount, isBeingRead, isGrouped } = useStillWhileRead(isLive, steps.length);
  const older = useOpened(olderStepsIdOf(turn));
  const processId = processIdOf(turn);
  // Without an answer, how far the agent came is all there is to tell.
  const folding = useOpened(processId, isBeingRead || (answer.length === 0 && !turn.isContinued));
  const list = useRef<HTMLDivElement>(null);
  // Messages with a parent_tool_use_id come from within a tool call. Their errors are not the
  // failure of the turn, and their uuid does not stand for it.
  const failure = turn.assistantMessages.findLast(({ error, parent_tool_use_id }) => error && !parent_tool_use_id);
  const messageUuid = turn.assistantMessages.findLast(({ parent_tool_use_id }) => !parent_tool_use_id)?.uuid;
  // A turn needs at least one assistant message, or this throws.
  const isWriting = turn.assistantMessages.at(-1)!._partial === true;

  // The growing step is sought among all steps, task steps included. While a task step comes last,
  // none of the steps shown here counts as growing. Nothing is dimmed without an answer to set it
  // off from.
  const viewOf = (step: TurnStep, isDimmed = false) => (
    <StepView
      key={step.identity}
      step={step}
      isLive={isLive}
      isGrowing={isLive && isWriting && step === allSteps.at(-1)}
      isDimmed={isDimmed && answer.length > 0}
      isOpenAtFirst={!isLive && process.length === 0}
    />
  );
  // The clicked button disappears with the fold, so the focus moves to the heading first, without
  // scrolling. This relies on the heading being the first element of the list, which holds where
  // ProcessEnd is drawn. For the same reason toggle is given the end of the answer and not the
  // button.
  function foldFromBelow() {
    const heading = list.current!.firstElementChild as HTMLElement;
    heading.focus({ preventScroll: true });
    folding.toggle(answer.length > 0 ? list.current!.lastElementChild! : heading);
  }
  const isOpen = process.length > 0 && folding.isOpen;
  // In groups the answer is not yet set apart, so older steps are counted over all of them;
  // afterwards over the process alone.
  const foldable = isGrouped ? steps : process;
  // The held count was made from all steps, and the process may be shorter, so the smaller count
  // wins. While somebody reads, the held count is also what keeps a growing list from folding
  // more.
  const olderCount = Math.min(foldCount, foldCountOf(foldable.length));
  const hidden = new Set(older.isOpen ? [] : foldable.slice(0, olderCount));
  const olderToggle = olderCount > 0 && (
    <FoldedSegmentsToggle key="older" count={olderCount} isOpen={older.isOpen} onToggle={older.toggle} />
  );
  // A group that is hidden altogether leaves no heading behind. One that is hidden in part still
  // passes all its steps to the heading, so the count there stays complete. The group that holds
  // the last step is the one told that the run goes on.
  function runningViewOf(group: TurnStep[]) {
    const views = group.filter((step) => !hidden.has(step)).map((step) => viewOf(step));
    const { type, identity } = group[0]!;
    if (type === "text" || views.length === 0) return views;
    return (
      <RunningGroup
        key={`${identity}:group`}
        steps={group}
        runningSince={group.at(-1) === steps.at(-1) ? runningSince : undefined}
      >
        {views}
      </RunningGroup>
    );
  }
  // Both layouts give one flat list, with the identity of a step as its key. That lets React keep
  // a text that stands directly in the list when the layout changes. Without flat() the views
  // would sit in an array of their own, and the same text would be mounted anew.
  const rows = isGrouped
    ? [olderToggle, ...groupSteps(steps).flatMap((group) => [runningViewOf(group), drawnBy(group)].flat())]
    : [
        process.length > 0 && (
          <ProcessHeading key="heading" id={processId} steps={process} isOpen={isOpen} onToggle={folding.toggle} />
        ),
        isOpen && olderToggle,
        ...(isOpen ? process.filter((step) => !hidden.has(step)).map((step) => viewOf(step, true)) : []),
        isOpen && answer.length > 0 && <ProcessEnd key="end" onFold={foldFromBelow} />,
        ...drawnBy(process),
        ...answer.map((step) => viewOf(step)),
      ];

  useAnswerStays(list, isLive);

  const copied = saidIn(answer);
  // Who clicks a name asks for them, and a running turn changes them all the time.
  const latest = useRef({ steps: allSteps, turn });
  // The ref is renewed after each change, so the callback below can stay the same function and
  // still read the newest steps. Consumers of its context are then not drawn again with each piece
  // of a reply.
  useLayoutEffect(() => {
    latest.current = { steps: allSteps, turn };
  }, [allSteps, turn]);
  const touchedFiles = useCallback(
    () => collectTouchedPaths(latest.current.steps, latest.current.turn.turnMessages),
    [],
  );
  // Fewer steps than allSteps means that the turn has task steps, and then the panel is shown. For
  // the panel, background work after the answer still counts as running.
  return (
    <>
      <MessageAuthorRow model={turn.model} time={turn.createdAt} />
      <TurnEndContext value={isLive ? undefined : messageUuid}>
        <TouchedFilesContext value={touchedFiles}>
          <div ref={list} className="empty:hidden">
            {rows}
          </div>
        </TouchedFilesContext>
      </TurnEndContext>
      {steps.length < allSteps.length && (
        <TaskProgressPanel
          turnKey={turn.key}
          steps={allSteps}
          state={isLive || isAwaiting ? "running" : turn.interruption ? "stopped" : "ended"}
        />
      )}
      <TurnPictures steps={allSteps} hasEnded={!isLive} />
      {failure && (
        <div className="py-1.5">
          <ErrorMessage id={turn.key} message={failure} actions={actions} />
        </div>
      )}
      {!isLive && <PresetProposal steps={allSteps} actions={actions} />}
      {!isLive && <FileChangesSummary turn={turn} steps={steps} />}
      <ExternalizedContentNotice messages={turn.turnMessages} />
      {!isLive && (
        <TurnFooter
          turn={turn}
          messageUuid={messageUuid}
          answerUuid={answer.findLast(({ type }) => type === "text")?.messageId}
          copied={copied || (failure && errorTextOf(failure))}
          hasFailed={failure !== undefined}
          isLatest={actions !== undefined}
        />
      )}
    </>
  );
}

/**
 * Thoughts count as said when they stand in the answer; tool calls are left out. "A ", a call and
 * "B" give "A\n\nB". An answer without words gives an empty string, for which the footer takes the
 * text of the failure instead, if there is one.
 */
const saidIn = (answer: readonly TurnStep[]) =>
  answer.flatMap((step) => (step.type === "tool" ? [] : step.text.trim())).join("\n\n");

/**
 * Takes the same way from messages to answer as the view does, so that the whole text covers the
 * same steps as the cut one. If one message cannot be fetched, the promise rejects and no partial
 * answer is returned.
 */
async function wholeAnswerOf(sessionId: string, turn: TurnItem): Promise<string> {
  const whole = await Promise.all(turn.assistantMessages.map((message) => wholeTextsOf(sessionId, message)));
  const steps = turnSteps({ ...turn, assistantMessages: whole as SDKAssistantMessage[] }, false);
  return saidIn(layoutTurn(steps.filter((step) => !isTaskStep(step))).answer);
}

/** Nothing folds or moves under the eyes of somebody who has scrolled back to read a running turn. */
function useStillWhileRead(isLive: boolean, stepCount: number) {
  const { following } = useConversationScroll();
  // A turn that has already ended when it is first drawn starts ungrouped and not as being read,
  // so its process may fold at once.
  const [held, setHeld] = useState({ foldCount: foldCountOf(stepCount), isBeingRead: false, isGrouped: isLive });
  // While the reader follows, the count grows with the steps; otherwise it stays at its last
  // value.
  const foldCount = following ? foldCountOf(stepCount) : held.foldCount;
  // State is set while rendering, which makes React render again before anything is shown. It
  // comes to rest because the new values make this condition false.
  if (isLive && (foldCount !== held.foldCount || held.isBeingRead === following || !held.isGrouped)) {
    setHeld({ foldCount, isBeingRead: !following, isGrouped: true });
  } else if (!isLive && held.isGrouped && (following || !held.isBeingRead)) {
    setHeld({ ...held, isGrouped: false });
  }
  return held;
}

/** With the end of a turn the steps above its answer fold. Short as it may be, the answer is being read. */
function useAnswerStays(list: RefObject<HTMLElement | null>, isLive: boolean): void {
  const { moveDown } = useConversationScroll();
  const shown = useRef<{ text: Element; top: number }>(undefined);
  // Runs after each render, since any of them may move the text. With the end of the turn the last
  // measured place is compared with the new one: a top that went from 400 to 250 gives moveDown
  // 150. Then the measure is cleared, so this happens once.
  useLayoutEffect(() => {
    const before = shown.current;
    // Where the answer comes together with the end, nobody has read it yet, and the step that stood last has gone.
    if (before?.text.isConnected && !isLive) moveDown(before.top - before.text.getBoundingClientRect().top);
    const text = isLive && list.current?.lastElementChild;
    shown.current = text ? { text, top: text.getBoundingClientRect().top } : undefined;
  });
}

interface TurnFooterProps {
  turn: TurnItem;
  messageUuid: string | undefined;
  /** The last message with words of the answer. */
  answerUuid: string | undefined;
  copied: string | undefined;
  hasFailed: boolean;
  isLatest: boolean;
}

function TurnFooter({ turn, messageUuid, answerUuid, copied, hasFailed, isLatest }: TurnFooterProps) {
  const { sessionId, Turn } = use(MessageControlsContext);
  const figures = runFiguresOf(turn.turnMessages);
  // A failure is already shown above the footer and takes the place of the interruption.
  const interruption = hasFailed ? undefined : turn.interruption;
  // Blobs on a message mark its text as cut. A failed turn is left out, as what it copies may be
  // the text of the error and not an answer.
  const isCut = !hasFailed && turn.assistantMessages.some(({ _riziroBlobs }) => _riziroBlobs?.length);
  const wholeText = isCut ? () => wholeAnswerOf(sessionId, turn) : undefined;
  return (
    // Mostly an empty line, which keeps the next message away. Where it says something, that takes a margin.
    <footer className={`${messageFooter} ${interruption ? "mb-5" : ""}`}>
      {interruption && <InterruptionMark>{interruption}</InterruptionMark>}
      <div className={`gap-0.5 ${shownOnHover}`}>
        {answerUuid && <MessagePlugins reference={{ kind: "agent", sessionId, messageId: answerUuid }} />}
        {copied && <MessageCopyButton text={copied} isTyped={false} wholeText={wholeText} />}
        {messageUuid && (
          <Turn sessionId={sessionId} messageUuid={messageUuid} isLatest={isLatest} answer={copied ?? ""} />
        )}
        {figures && (
          <Tooltip text={figures.lines.join("\n")}>
            <span className="px-1 tabular-nums">{figures.gist}</span>
          </Tooltip>
        )}
      </div>
    </footer>
  );
}

/**
 * The text keeps to one line: min-w-0 lets it shrink within the row, and truncate cuts what does
 * not fit.
 */
export function InterruptionMark({ children }: { children: string }) {
  return (
    <span className="flex min-w-0 items-center gap-1.5 px-1 text-control text-muted-foreground">
      <CircleStop aria-hidden className="size-4 shrink-0" />
      <span className="truncate">{children}</span>
    </span>
  );
}
