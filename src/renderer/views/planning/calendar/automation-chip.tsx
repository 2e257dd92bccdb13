/*
 * Draws an automation in the calendar as a small chip and, on hover, a card with its prompt,
 * schedule and runs. One chip can stand for several runs of a day, and the same count goes to both
 * chip and card.
 */
import type { Automation } from "@riziro/shared/messages";
import { CalendarClock } from "lucide-react";
import type { CSSProperties } from "react";
import { useHoverPanel } from "../../../ui/hover-panel";
import { summarizeAutomationSchedule } from "../automations/schedule-text";
import { monthDayTime } from "../plan-date";

interface AutomationCalendarChipProps {
  automation: Automation;
  /** The runs that it stands for. */
  count?: number;
  className?: string;
  style?: CSSProperties;
}

export function AutomationCalendarChip({ automation, count = 1, className = "", style }: AutomationCalendarChipProps) {
  const { name } = automation;
  // The hook returns two halves that belong together: anchor has to be spread on the chip, and
  // panel has to be rendered beside it.
  const { anchor, panel } = useHoverPanel(
    { label: name, side: "right", openDelayMs: 250, isPassive: true },
    <AutomationCard automation={automation} count={count} />,
  );
  return (
    <>
      <span
        {...anchor}
        data-calendar-item
        style={style}
        className={`flex min-h-5 w-full min-w-0 items-center gap-1 overflow-hidden rounded-xs border border-violet bg-violet-soft px-1.5 text-caption text-violet ${className}`}
      >
        <CalendarClock aria-hidden className="size-3 shrink-0" />
        <span className="truncate">{name}</span>
        {count > 1 && <span className="shrink-0 tabular-nums">×{count}</span>}
      </span>
      {panel}
    </>
  );
}

function AutomationCard({ automation, count }: { automation: Automation; count: number }) {
  const { name, prompt, nextRunAt, runCount = 0, maxRuns } = automation;
  // Single runs and intervals come without a detail, so the summary stands in for it.
  const { summary, detail = summary } = summarizeAutomationSchedule(automation);
  // Facts that do not apply become false or undefined and are filtered out before joining, so no
  // stray separators remain. A count of 3 adds "当天计划 3 次", a count of 1 adds nothing.
  const facts = [
    detail,
    nextRunAt !== undefined && `下次 ${monthDayTime(nextRunAt)}`,
    count > 1 && `当天计划 ${count} 次`,
    maxRuns !== undefined && `已运行 ${runCount}/${maxRuns} 次`,
  ];
  return (
    <div className="flex w-64 flex-col gap-1.5 p-3 text-control">
      <strong className="font-medium wrap-anywhere">{name}</strong>
      <p className="line-clamp-3 text-caption text-muted-foreground">{prompt}</p>
      <p className="text-caption text-muted-foreground">{facts.filter(Boolean).join(" · ")}</p>
    </div>
  );
}
