import { createMemoryDesktop } from "@riziro/desktop/memory";
import { expect, onTestFinished, test, vi } from "vitest";
import { createStayingAwake } from "./stay-awake";

const MINUTE = 60_000;

test("the computer stays awake for work that goes on, not for a question all night nor for what is done", async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { presence } = createMemoryDesktop();
  let isRunning = true;
  let nextAt: number | undefined;
  const staying = createStayingAwake({ presence, isRunning: () => isRunning, goesOnAt: async () => nextAt });
  const awakeAfter = async (...waits: number[]) => {
    const seen: boolean[] = [];
    for (const minutes of waits) {
      await vi.advanceTimersByTimeAsync(minutes * MINUTE);
      seen.push(presence.isKeptAwake);
    }
    return seen;
  };
  const inMinutes = (minutes: number) => Date.now() + minutes * MINUTE;
  expect(await awakeAfter(5)).toEqual([false]);
  staying.hear("s");
  expect(await awakeAfter(0, 90, 40)).toEqual([true, true, false]);

  // An automation that runs every quarter of an hour leaves time to fall asleep.
  isRunning = false;
  staying.hear("s");
  expect(await awakeAfter(0, 2)).toEqual([true, false]);
  // The work goes on by itself after a failure; what rests for longer finds the computer asleep.
  staying.hear("s");
  nextAt = inMinutes(15);
  expect(await awakeAfter(14, 10)).toEqual([true, false]);
  staying.hear("s");
  nextAt = inMinutes(60);
  expect(await awakeAfter(2)).toEqual([false]);
  // The clock is set back.
  staying.hear("s");
  nextAt = undefined;
  vi.setSystemTime(Date.now() - 600 * MINUTE);
  expect(await awakeAfter(2)).toEqual([false]);
  staying.end();
});
