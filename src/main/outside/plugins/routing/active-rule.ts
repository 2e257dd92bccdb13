import type { ModelRoutingRule } from "@riziro/shared/plugins";

const minutesOf = (time: string): number => Number(time.slice(0, 2)) * 60 + Number(time.slice(3));

/**
 * By the clock on the person's wall. A time window begins with its first minute and ends before its last; one that ends
 * before it begins goes on in the next day, and counts for the day on which it has begun. The same time twice is a whole day.
 */
export function isRuleActive(
  { start, end, days }: Pick<ModelRoutingRule, "start" | "end" | "days">,
  now: Date,
): boolean {
  const [from, until, minute] = [minutesOf(start), minutesOf(end), now.getHours() * 60 + now.getMinutes()];
  const isOn = (day: number) => !days || days.includes((day + 7) % 7);
  const today = now.getDay();
  if (from < until) return isOn(today) && minute >= from && minute < until;
  return minute >= from ? isOn(today) : minute < until && isOn(today - 1);
}
