/*
 * Plays five starts against one temporary folder under a fake system clock, so each start is
 * compared with the time that the one before it wrote down.
 */
import { mkdtempSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { expect, onTestFinished, test, vi } from "vitest";
import { clockIsSteady } from "./clock";

test("a start in another year ages nothing, and neither does the one after it", () => {
  const root = mkdtempSync(join(tmpdir(), "riziro-clock-"));
  vi.useFakeTimers();
  onTestFinished(() => {
    vi.useRealTimers();
    rmSync(root, { recursive: true });
  });
  const at = (time: string) => {
    vi.setSystemTime(new Date(time));
    return clockIsSteady({ applicationDir: join(root, "application") });
  };
  // 2099 leaps ahead and the next date lies before it, so both fail; the last comes one day after
  // its predecessor and passes.
  expect(["2026-03-02", "2026-03-05", "2099-01-01", "2026-03-06", "2026-03-07"].map(at)).toEqual([
    true,
    true,
    false,
    false,
    true,
  ]);
});
