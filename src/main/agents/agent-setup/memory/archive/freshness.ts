/*
 * Turns the modification times of search hits into ages in whole days, and the greatest age into a
 * note of caution.
 */
import type { MemoryArchiveHit } from "@riziro/shared/messages";

const DAY_MS = 24 * 60 * 60 * 1000;

type Dated = Pick<MemoryArchiveHit, "mtimeMs">;

export const memoryHitAgeDays = ({ mtimeMs }: Dated, now = Date.now()): number | undefined =>
  mtimeMs === undefined ? undefined : Math.max(0, Math.floor((now - mtimeMs) / DAY_MS));

/** Undefined when all of them are from today. */
export function memoryFreshnessNote(hits: readonly Dated[], now = Date.now()): string | undefined {
  // The leading 0 keeps an empty list from giving -Infinity; a hit without a time counts as
  // today's.
  const oldest = Math.max(0, ...hits.map((hit) => memoryHitAgeDays(hit, now) ?? 0));
  if (oldest < 1) return undefined;
  return `检索命中包含 ${oldest} 天前的记录。记忆是当时的观察，不是当前状态；涉及代码行为、文件位置或版本结论时，请对照当前代码验证后再引用。`;
}
