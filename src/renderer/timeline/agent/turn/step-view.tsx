/*
 * Draws one step of a turn: a goal report, a text, a thought or a tool call. A tool call draws its
 * nested steps through the same component again, so the two call each other as deep as the steps
 * go. A step is drawn anew when a comparison by content finds a difference, not when its object is
 * merely a new one. The waiting calls and the session id come through contexts, which pass that
 * comparison by.
 */
import { useAtomValue } from "jotai";
import { Square } from "lucide-react";
import { createContext, memo, use } from "react";
import { PictureSessionContext } from "../../../attachments";
import { expandThinkingByDefaultAtom } from "../../../state/settings/expand-thinking";
import { GoalStatusIcon } from "../../../goals";
import { desktopAPI } from "../../../lib/desktop-api";
import { useAction } from "../../../lib/use-action";
import { IconButton } from "../../../ui/icon-button";
import { MessageMarkdown } from "../../markdown/message-markdown";
import { Reasoning } from "../../message/reasoning";
import { ToolRow } from "../../tools/tool-row";
import type { WaitingCalls } from "../model/tool-calls";
import type { TurnStep } from "../model/turn-steps";
import { ResultFetcher } from "../rows/externalized-notice";

/**
 * Looked up by call id. Without a provider the map is empty, so no call counts as waiting.
 */
export const WaitingCallsContext = createContext<WaitingCalls>(new Map());

interface StepViewProps {
  step: TurnStep;
  /** Its turn is running. */
  isLive: boolean;
  /** It is what the agent is writing now. */
  isGrowing?: boolean;
  /** A remark on the way, which is not to be taken for the answer. */
  isDimmed?: boolean;
  /** A thought that stands in place of an answer. */
  isOpenAtFirst?: boolean;
}

/** A piece of a reply makes all steps of its turn anew, and only the one that has grown is drawn. */
export const StepView = memo(function StepView({ step, isLive, isGrowing = false, ...look }: StepViewProps) {
  const { identity } = step;
  const expandsThinking = useAtomValue(expandThinkingByDefaultAtom);
  // This must stand before the plain text case, which would take these steps too. The first line
  // becomes the heading and the rest the body: "Done\n\nAll pass" gives "Done" and, once the empty
  // line is trimmed away, "All pass".
  if (step.type === "text" && step.goalStatus) {
    const [heading, ...words] = step.text.split("\n");
    return (
      <section className="my-1.5 rounded-md border border-border bg-field px-3.5 py-2.5">
        <h3 className="mb-1 flex items-center gap-2 text-control font-medium">
          <GoalStatusIcon status={step.goalStatus} />
          {heading}
        </h3>
        <MessageMarkdown id={identity}>{words.join("\n").trim()}</MessageMarkdown>
      </section>
    );
  }
  if (step.type === "text") {
    return (
      <div className={`py-1.5 first:pt-0 ${look.isDimmed ? "text-muted-foreground" : ""}`}>
        <MessageMarkdown id={identity} isStreaming={isGrowing} enableBlockCopy={!isLive}>
          {step.text}
        </MessageMarkdown>
      </div>
    );
  }
  return (
    <div data-scroll-anchor={identity}>
      {step.type === "tool" ? (
        <ToolStep step={step} isLive={isLive} />
      ) : (
        <Reasoning
          id={identity}
          label={isGrowing ? "思考中…" : "思考摘要"}
          isStreaming={isGrowing}
          enableBlockCopy={!isLive}
          isOpenAtFirst={look.isOpenAtFirst}
          isOpenUnasked={expandsThinking}
        >
          {step.text}
        </Reasoning>
      )}
    </div>
  );
}, hasSameProps);

function ToolStep({
  step: { identity, call, steps, taskId, cutResult },
  isLive,
}: {
  step: TurnStep & { type: "tool" };
  isLive: boolean;
}) {
  // Read here and not handed down as a prop, so a change in the map reaches this row even where
  // the memo above it skips drawing.
  const waits = use(WaitingCallsContext).get(call.id);
  return (
    <ToolRow
      id={identity}
      call={call}
      isLive={isLive}
      waits={waits}
      action={isLive && !call.isDone && taskId && <StopSubAgent taskId={taskId} />}
    >
      {cutResult ? (
        <ResultFetcher message={cutResult} />
      ) : (
        steps.length > 0 &&
        steps.map((step) => <StepView key={step.identity} step={step} isLive={isLive && !call.isDone} isDimmed />)
      )}
    </ToolRow>
  );
}

/** A sub-agent that has gone astray need not cost the whole turn. */
function StopSubAgent({ taskId }: { taskId: string }) {
  const sessionId = use(PictureSessionContext);
  // Without a session id a click does nothing and reports no error.
  const stop = useAction("子代理没有停止", async () => {
    if (sessionId) await desktopAPI.stopTask({ sessionId, taskId, type: "agent" });
  });
  return <IconButton size="small" label="停止这个子代理" icon={<Square />} isBusy={stop.isBusy} onClick={stop.run} />;
}

/**
 * The step is compared by content, since its object is new with each piece of a reply. A change of
 * isOpenAtFirst alone draws nothing anew.
 */
function hasSameProps(a: StepViewProps, b: StepViewProps): boolean {
  return a.isLive === b.isLive && a.isGrowing === b.isGrowing && a.isDimmed === b.isDimmed && isSame(a.step, b.step);
}

/**
 * Calls are compared as objects, so a changed call has to arrive as a new object to be seen.
 * Nested steps are compared in turn. Their number is checked first, because a comparison by index
 * would miss steps added at the end of b.
 */
function isSame(a: TurnStep, b: TurnStep | undefined): boolean {
  if (a.type !== "tool") return a.type === b?.type && a.text === b.text;
  if (b?.type !== "tool" || a.call !== b.call || a.taskId !== b.taskId || a.steps.length !== b.steps.length)
    return false;
  return a.steps.every((step, index) => isSame(step, b.steps[index]));
}
