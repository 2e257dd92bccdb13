import type { ModelRoutingRule } from "@riziro/shared/plugins";
import * as z from "zod";
import { isContributionId } from "../packages";

const time = z.string().regex(/^([01]\d|2[0-3]):[0-5]\d$/);

export const rulesSchema: z.ZodType<ModelRoutingRule[]> = z
  .array(
    z.object({
      id: z.string().refine(isContributionId),
      title: z.string().trim().min(1).max(80),
      channelId: z.string().min(1).max(200),
      modelId: z.string().min(1).max(200),
      start: time,
      end: time,
      days: z.array(z.int().min(0).max(6)).min(1).max(7).optional(),
    }),
  )
  .max(50)
  .refine((rules) => new Set(rules.map(({ id }) => id)).size === rules.length, "路由规则 id 不能重复");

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
