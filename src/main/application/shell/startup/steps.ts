/**
 * Start-up is a table of named steps, run in order. What needs its place in the order stands in `app.ts`; other
 * features add their rows in their wiring.
 */
import { setTimeout as pause } from "node:timers/promises";
import { createStartTimes, type StartTimes } from "./start-times";

export interface StartupStep {
  label: string;
  run(): unknown;
  /**
   * "essential": the start fails with this step (the degraded start follows) and waits for it.
   * "awaited": the next step waits, a failure is logged and the start goes on.
   * "background": nothing waits, a failure is logged.
   * "after-start": the same, on a later turn of the event loop, when the first window already exists.
   * "with-data": the same, while this desktop has its data. When a Core on this machine takes that, it does not begin; when
   * that has given it back, it runs once more.
   */
  kind: "essential" | "awaited" | "background" | "after-start" | "with-data";
  /**
   * For work with the data: whoever has it, it is somebody else from now on. What was read of it is outdated, and what looks
   * at it from time to time ends until the next `run`.
   */
  forget?(): void;
  /** For such a later step that nobody waits for: how long after the first page can be used. */
  afterMs?: number;
}

/** A page that never shows itself holds up nothing else. */
const PAGE_LIMIT_MS = 10_000;

interface Surroundings {
  firstPage?: Promise<void>;
  times?: StartTimes;
}

/** What comes due later asks whether it `isLeftOut`: after a quit it would open again what that has closed. */
export async function runStartupSteps(
  steps: readonly StartupStep[],
  isLeftOut: (step: StartupStep) => boolean = () => false,
  { firstPage = Promise.resolve(), times = createStartTimes() }: Surroundings = {},
): Promise<void> {
  const run = (step: StartupStep) => times.during(step.label, () => step.run());
  async function runLogged(step: StartupStep): Promise<void> {
    try {
      await run(step);
    } catch (error) {
      console.error(`[启动] 步骤 ${step.label} 失败:`, error);
    }
  }
  const runLater = (step: StartupStep) =>
    setTimeout(() => isLeftOut(step) || void runLogged(step), step.afterMs ?? 0).unref();
  for (const step of steps) {
    switch (step.kind) {
      case "essential":
        await run(step);
        break;
      case "awaited":
        await runLogged(step);
        break;
      case "background":
        void runLogged(step);
        break;
      case "after-start":
      case "with-data":
        if (step.afterMs === undefined) runLater(step);
        else void Promise.race([firstPage, pause(PAGE_LIMIT_MS, undefined, { ref: false })]).then(() => runLater(step));
        break;
    }
  }
}

/** Somebody else has the data from this moment on. */
export function forgetData(steps: readonly StartupStep[]): void {
  for (const { label, forget } of steps) {
    try {
      forget?.();
    } catch (error) {
      console.error(`[启动] 步骤 ${label} 未能放下数据:`, error);
    }
  }
}
