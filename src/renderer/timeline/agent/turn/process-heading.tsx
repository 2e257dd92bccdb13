import { Lightbulb } from "lucide-react";
import { Arrow, stepLine } from "../../message/step-line";
import { CurrentStep, TaskProgressSummary } from "../../message/task-progress";
import { hasFailed } from "../../tools/call-outcome";
import { toolDisplay } from "../../tools/tool-display";
import { ToolLabel } from "../../tools/tool-row";
import { processSummaryLabel } from "../model/turn-layout";
import type { TurnStep } from "../model/turn-steps";

const mostBadges = 5;

interface FoldProps {
  isOpen: boolean;
  onToggle(still: Element): void;
}

interface ProcessHeadingProps extends FoldProps {
  id: string;
  steps: readonly TurnStep[];
  /** Given while more steps may follow: when their run began. */
  runningSince?: number;
}

/** Steps in one line: how many they were, and with which tools. Folded while they go on, it says how far they are. */
export function ProcessHeading({ id, steps, runningSince, isOpen, onToggle }: ProcessHeadingProps) {
  const isCounting = runningSince !== undefined && !isOpen;
  const current = isCounting ? steps.findLast(isUnderWay) : undefined;
  return (
    <>
      <button
        type="button"
        data-scroll-anchor={id}
        aria-expanded={isOpen}
        onClick={({ currentTarget }) => onToggle(currentTarget)}
        className={stepLine}
      >
        {isCounting ? (
          <TaskProgressSummary
            // The same number that the heading names when all is done.
            completedSteps={steps.filter((step) => step.type === "tool" && step.call.isDone).length}
            startedAt={runningSince}
          />
        ) : (
          <>
            <Arrow isOpen={isOpen} />
            <span className="min-w-0 truncate">{processSummaryLabel(steps)}</span>
            <ToolBadges steps={steps} />
            <FailedCount steps={steps} />
          </>
        )}
      </button>
      {current && (
        <CurrentStep>
          {current.type === "tool" ? (
            <ToolLabel call={current.call} isRunning />
          ) : (
            <>
              <Lightbulb aria-hidden />
              正在思考…
            </>
          )}
        </CurrentStep>
      )}
    </>
  );
}

const isUnderWay = (step: TurnStep, index: number, steps: readonly TurnStep[]) =>
  step.type === "tool" ? !step.call.isDone : index === steps.length - 1;

/** An agent often finds another way, so this says only that there is something to see. */
function FailedCount({ steps }: { steps: readonly TurnStep[] }) {
  const count = steps.filter((step) => step.type === "tool" && hasFailed(step.call)).length;
  if (count === 0) return null;
  return <span className="ml-1 shrink-0 text-caption">其中 {count} 次未成功</span>;
}

/** One badge for each tool, and for each Skill with its name: it is why the agent went about it this way. */
function ToolBadges({ steps }: { steps: readonly TurnStep[] }) {
  const displays = steps.flatMap((step) => (step.type === "tool" ? toolDisplay(step.call) : []));
  const badges = [
    ...new Map(
      displays.map(({ deed, subject, Icon, isSkill }) => {
        const name = isSkill && subject ? `${deed}：${subject}` : deed;
        return [name, { name, Icon, isNamed: name !== deed }];
      }),
    ).values(),
  ].sort((one, other) => Number(other.isNamed) - Number(one.isNamed));
  return (
    <span className="ml-1 flex min-w-0 items-center gap-1.5 text-caption opacity-70">
      {badges.slice(0, mostBadges).map(({ name, Icon, isNamed }) => (
        <span key={name} title={name} aria-hidden={!isNamed} className="flex min-w-0 items-center gap-1">
          <Icon aria-hidden className="size-3.5 shrink-0" />
          {isNamed && <span className="truncate">{name}</span>}
        </span>
      ))}
      {badges.length > mostBadges && `+${badges.length - mostBadges}`}
    </span>
  );
}

/** Where the way ends and the answer begins. */
export function ProcessEnd({ onFold }: { onFold(): void }) {
  return (
    <div className="flex items-center gap-2 after:flex-1 after:border-t after:border-dashed after:border-line">
      <button type="button" onClick={onFold} className={stepLine}>
        收起
      </button>
    </div>
  );
}

export function FoldedSegmentsToggle({ count, isOpen, onToggle }: FoldProps & { count: number }) {
  return (
    <button
      type="button"
      aria-expanded={isOpen}
      onClick={({ currentTarget }) => onToggle(currentTarget)}
      className={`${stepLine} w-full`}
    >
      <Arrow isOpen={isOpen} />
      {isOpen ? `收起更早的 ${count} 段` : `更早的 ${count} 段已折叠，点击展开`}
    </button>
  );
}
