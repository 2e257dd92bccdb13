/*
 * Walks one guard through refused, failed and counted compactions on a hand-set clock, so the
 * order of the steps matters.
 */
import { expect, it } from "vitest";
import { createManualCompactionGuard } from "./compaction-guard";

it("lets two compactions of a session through in five minutes, one at a time", async () => {
  let now = 0;
  const guard = createManualCompactionGuard(() => now);
  expect(guard.objection("a", 1)).toContain("只有 1 轮有效对话");
  await guard.during("a", async () => (expect(guard.objection("a", 1)).toContain("还没结束"), true));
  await guard.during("a", async () => false);
  await expect(guard.during("a", () => Promise.reject(new Error("failed")))).rejects.toThrow();
  expect(guard.objection("a", 2)).toBeUndefined();
  now = 1_000;
  await guard.during("a", async () => true);
  expect(guard.objection("a", 2)).toContain("最近 5 分钟内已连续压缩 2 次");
  expect(guard.objection("b", 2)).toBeUndefined();
  // The compaction at 0 is now exactly five minutes old and no longer counts; the one at 1,000
  // still does.
  now = 300_000;
  expect(guard.objection("a", 2)).toBeUndefined();
});
