import { createMemoryDesktop } from "@riziro/desktop/memory";
import { expect, onTestFinished, test, vi } from "vitest";
import { createStayingAwake } from "./stay-awake";

const MINUTE = 60_000;

test("the computer stays awake while an agent works, and not all night for a question", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { presence } = createMemoryDesktop();
  let isRunning = true;
  const staying = createStayingAwake({ presence, isRunning: () => isRunning });
  const awakeAfter = (minutes: number) => {
    vi.advanceTimersByTime(minutes * MINUTE);
    return presence.isKeptAwake;
  };
  expect(awakeAfter(5)).toBe(false);
  staying.hear("s");
  expect([awakeAfter(0), awakeAfter(90), awakeAfter(40)]).toEqual([true, true, false]);
  staying.hear("s");
  isRunning = false;
  expect([awakeAfter(15), awakeAfter(10)]).toEqual([true, false]);
  staying.hear("s");
  vi.setSystemTime(Date.now() - 600 * MINUTE);
  expect([awakeAfter(15), awakeAfter(10)]).toEqual([true, false]);
  staying.end();
});
