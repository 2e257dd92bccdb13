/** The tokens that a workspace used on each day of the last year. A day that is over is counted once, and kept. */
import { createJsonDocument } from "@riziro/storage/files";
import { dayKeyOf, type CountedTokens } from "@riziro/storage/sessions";
import { isRecord } from "@riziro/shared";
import type { DailyTokenUsage } from "@riziro/shared/messages";

interface DailyTokenUsageCache {
  version: 1;
  lastFinalizedDate: string;
  daily: DailyTokenUsage[];
  cachedAt: number;
}

export async function dailyTokenUsage(
  cachePath: string,
  count: (days: { first: string; last: string }) => Promise<CountedTokens>,
): Promise<DailyTokenUsage[]> {
  const file = createJsonDocument<DailyTokenUsageCache | undefined>({
    path: cachePath,
    initial: () => undefined,
    parse,
  });
  const cache = file.read().value;
  const [yearAgo, last] = [dayAfter(new Date(), -365), dayAfter(new Date(), -1)];
  if (cache && cache.lastFinalizedDate >= last) return cache.daily;

  const uncounted = cache ? dayAfter(new Date(`${cache.lastFinalizedDate}T12:00`), 1) : yearAgo;
  const { days, isWhole } = await count({ first: uncounted, last });
  const counted = [...days].map(([date, tokens]) => ({ date, tokens }));
  const daily = [...(cache?.daily ?? []), ...counted]
    .filter(({ date }) => date >= yearAgo)
    .sort((one, other) => one.date.localeCompare(other.date));
  // What is missing now, with a project's disk for example, is counted when it is there again.
  if (isWhole) file.write({ version: 1, lastFinalizedDate: last, daily, cachedAt: Date.now() });
  return daily;
}

/** By the calendar: not every day has 24 hours. */
const dayAfter = (date: Date, days: number) =>
  dayKeyOf(new Date(date.getFullYear(), date.getMonth(), date.getDate() + days));

function parse(stored: unknown): DailyTokenUsageCache {
  const isCache = isRecord(stored) && stored.version === 1 && Array.isArray(stored.daily);
  if (!isCache || typeof stored.lastFinalizedDate !== "string") throw new Error("no token usage");
  return stored as unknown as DailyTokenUsageCache;
}
