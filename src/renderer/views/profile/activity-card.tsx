/*
 * Draws daily token totals as a grid that fills column by column: a month name first, then the
 * seven days of a week. The totals come from useHostData, buildActivityGrid turns them into weeks
 * and month labels, and a cell's level picks its shade. With no totals, or an empty list, nothing
 * is rendered.
 */
import { useMemo } from "react";
import { useHostData } from "../../lib/use-host-data";
import { buildActivityGrid } from "./documents/activity-grid";
import { ProfileCard } from "./profile-card";
import { loadDailyTotals } from "./profile-data";

/**
 * Indexed by a cell's level from 0 to 4, so it needs exactly five entries, from faintest to
 * strongest.
 */
const shades = ["bg-muted", "bg-primary/25", "bg-primary/50", "bg-primary/75", "bg-primary"];

/** How much agents have worked for the person, day by day. */
export function ProfileActivityCard() {
  const { value: totals } = useHostData("每日用量", loadDailyTotals);
  // Stands before the early return, since hooks must run in the same order on every render.
  const { weeks, months } = useMemo(() => buildActivityGrid(totals ?? []), [totals]);
  if (!totals?.length) return null;
  return (
    <ProfileCard title="最近半年的活动" description="所有工作区的 Agent 每天用了多少 Token，到昨天为止。">
      <div
        role="img"
        aria-label="每天的 Token 用量"
        className="grid max-w-130 auto-cols-fr grid-flow-col grid-rows-[auto_repeat(7,1fr)] gap-0.5 px-5 pb-5"
      >
        {weeks.map((days, week) => [
          <span key={`month-${week}`} className="h-4.5 w-0 text-caption whitespace-nowrap text-muted-foreground">
            {/* Two names side by side would run into each other. */}
            {!months.some((month) => month.week === week + 1) && months.find((month) => month.week === week)?.label}
          </span>,
          ...days.map((cell, day) => (
            <span
              key={cell?.date ?? day}
              title={cell ? `${cell.date}：${cell.tokens.toLocaleString("zh-CN")} 个 Token` : undefined}
              className={`aspect-square rounded-xs ${cell ? shades[cell.level] : ""}`}
            />
          )),
        ])}
      </div>
    </ProfileCard>
  );
}
