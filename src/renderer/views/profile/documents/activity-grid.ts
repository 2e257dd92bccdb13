interface ActivityCell {
  /** Local, as YYYY-MM-DD. */
  date: string;
  tokens: number;
  /** From 0 for nothing to 4 for the busiest days. */
  level: number;
}

interface ActivityGrid {
  /** From Monday to Sunday; null for days that are still to come. */
  weeks: (ActivityCell | null)[][];
  months: { week: number; label: string }[];
}

const ACTIVITY_WEEKS = 26;

export function buildActivityGrid(
  totals: readonly { date: string; tokens: number }[],
  today = new Date(),
): ActivityGrid {
  const tokensOn = new Map<string, number>();
  for (const { date, tokens } of totals) tokensOn.set(date, (tokensOn.get(date) ?? 0) + tokens);
  const most = Math.max(0, ...tokensOn.values());
  // One very busy day must not make all others look idle.
  const levelOf = (tokens: number) => (tokens > 0 ? Math.max(1, Math.ceil(Math.sqrt(tokens / most) * 4)) : 0);

  const months: ActivityGrid["months"] = [];
  const mondayOffset = (today.getDay() + 6) % 7;
  const weeks = Array.from({ length: ACTIVITY_WEEKS }, (_, week) => {
    const dayAt = (day: number) =>
      // By calendar days, for some days have 23 or 25 hours.
      new Date(
        today.getFullYear(),
        today.getMonth(),
        today.getDate() - mondayOffset - (ACTIVITY_WEEKS - 1 - week) * 7 + day,
      );
    const label = `${dayAt(0).getMonth() + 1}月`;
    if (months.at(-1)?.label !== label) months.push({ week, label });
    return Array.from({ length: 7 }, (_, day) => {
      if (week === ACTIVITY_WEEKS - 1 && day > mondayOffset) return null;
      const date = dateText(dayAt(day));
      const tokens = tokensOn.get(date) ?? 0;
      return { date, tokens, level: levelOf(tokens) };
    });
  });
  return { weeks, months };
}

function dateText(day: Date): string {
  const [month, date] = [day.getMonth() + 1, day.getDate()].map((part) => String(part).padStart(2, "0"));
  return `${day.getFullYear()}-${month}-${date}`;
}
