import { Arrow, stepLine } from "../../message/step-line";
import { toolDisplay } from "../../tools/tool-display";
import { processSummaryLabel } from "../model/turn-layout";
import type { TurnStep } from "../model/turn-steps";

const mostBadges = 5;

interface FoldProps {
  isOpen: boolean;
  onToggle(still: Element): void;
}

/** All that led to an answer, in one line: how much it was, and with which tools. */
export function ProcessHeading({ id, steps, isOpen, onToggle }: FoldProps & { id: string; steps: TurnStep[] }) {
  const displays = steps.flatMap((step) => (step.type === "tool" ? toolDisplay(step.call) : []));
  const badges = [...new Map(displays.map(({ deed, Icon }) => [deed, Icon]))];
  return (
    <button
      type="button"
      data-scroll-anchor={id}
      aria-expanded={isOpen}
      onClick={({ currentTarget }) => onToggle(currentTarget)}
      className={stepLine}
    >
      <Arrow isOpen={isOpen} />
      <span className="min-w-0 truncate">{processSummaryLabel(steps)}</span>
      <span aria-hidden className="ml-1 flex items-center gap-1.5 text-caption opacity-70">
        {badges.slice(0, mostBadges).map(([deed, Icon]) => (
          <span key={deed} title={deed}>
            <Icon className="size-3.5" />
          </span>
        ))}
        {badges.length > mostBadges && `+${badges.length - mostBadges}`}
      </span>
    </button>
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
