import { statSync } from "node:fs";
import { usageToldBy, type SDKMessage } from "@riziro/shared/agent-messages";
import { createPacedReader } from "../files/paced-lines";

/** The day on this machine's calendar. Such keys sort as their days do. */
export function dayKeyOf(time: number | Date): string {
  const date = new Date(time);
  return [date.getFullYear(), date.getMonth() + 1, date.getDate()]
    .map((part) => String(part).padStart(2, "0"))
    .join("-");
}

export interface CountedTokens {
  /** By the day's key. */
  days: Map<string, number>;
  /** No log was missing from the count. */
  isWhole: boolean;
}

/** What the turns in these logs used on each day from the first to the last. */
export async function sumDailyTokens(
  paths: readonly string[],
  { first, last }: { first: string; last: string },
  parse: (line: string) => SDKMessage | undefined,
): Promise<CountedTokens> {
  let isWhole = true;
  const days = new Map<string, number>();
  const linesOf = createPacedReader();
  /** A fork begins with the messages of the session that it comes from. */
  const counted = new Set<string>();
  for (const path of paths) {
    try {
      if (dayKeyOf(statSync(path, { throwIfNoEntry: false })?.mtimeMs ?? 0) < first) continue;
      for await (const { bytes } of linesOf(path, { holding: /"(?:result|_usage)"/ })) {
        const message = parse(bytes.toString());
        const usage = message && usageToldBy(message);
        if (!usage || !message._createdAt || (message.uuid && counted.has(message.uuid))) continue;
        if (message.uuid) counted.add(message.uuid);
        const { input_tokens, output_tokens, cache_read_input_tokens, cache_creation_input_tokens } = usage;
        const counts = [input_tokens, output_tokens, cache_read_input_tokens, cache_creation_input_tokens];
        const tokens = counts.reduce<number>((sum, count) => sum + (Number(count) || 0), 0);
        const day = dayKeyOf(message._createdAt);
        if (tokens > 0 && day >= first && day <= last) days.set(day, (days.get(day) ?? 0) + tokens);
      }
    } catch (error) {
      console.warn(`[Agent 会话] 无法统计用量 (${path}):`, error);
      isWhole = false;
    }
  }
  return { days, isWhole };
}
