/*
 * Checks the order, failure handling and timing of start-up steps. Small step tables go through
 * the real runner, partly with a hand-driven clock or a page promise that the test resolves
 * itself. Steps that nobody waits for finish after the runner has returned, so those tests wait or
 * poll before they check.
 */
import { afterEach, expect, test, vi } from "vitest";
import { createStartTimes } from "./start-times";
import { runStartupSteps, type StartupStep } from "./steps";

afterEach(() => vi.restoreAllMocks());

test("a failing step is logged and the others run; only an essential one stops the start", async () => {
  const log = vi.spyOn(console, "error").mockImplementation(() => {});
  const ran: string[] = [];
  const step = (label: string, kind: StartupStep["kind"], failure?: Error): StartupStep => ({
    label,
    kind,
    run: async () => {
      ran.push(label);
      if (failure) throw failure;
    },
  });

  await runStartupSteps([
    step("later", "after-start"),
    step("awaited", "awaited", new Error("broken")),
    step("background", "background", new Error("broken too")),
    step("last", "essential"),
  ]);
  await vi.waitFor(() => expect(ran).toContain("later"));
  // "later" stands first in the table but runs last, because its timer fires only on a later turn
  // of the event loop.
  expect(ran).toEqual(["awaited", "background", "last", "later"]);
  expect(log.mock.calls.map(([text]) => text)).toEqual(["[启动] 步骤 awaited 失败:", "[启动] 步骤 background 失败:"]);

  await expect(
    runStartupSteps([step("fatal", "essential", new Error("no window")), step("never", "essential")]),
  ).rejects.toThrow("no window");
  expect(ran).not.toContain("never");
});

test("nothing waits for a background step that hangs", async () => {
  // There is no expectation: if the runner waited for this promise, the test would run into its
  // time limit.
  await runStartupSteps([{ label: "hangs", kind: "background", run: () => new Promise(() => {}) }]);
});

test("what nobody waits for leaves the machine to the first page", async () => {
  const { promise: firstPage, resolve: pageReady } = Promise.withResolvers<void>();
  const run = vi.fn();
  // Even an `afterMs` of 0 makes the step wait for the first page; leaving it out would start the
  // timer at once.
  await runStartupSteps([{ label: "idle", kind: "after-start", afterMs: 0, run }], undefined, { firstPage });
  await new Promise((resolve) => setTimeout(resolve, 10));
  expect(run).not.toHaveBeenCalled();
  pageReady();
  await vi.waitFor(() => expect(run).toHaveBeenCalledOnce());
});

test("what comes due while the program quits is left out", async () => {
  const late = vi.fn();
  // The question is asked when the timer fires, not when the step is scheduled.
  await runStartupSteps([{ label: "late", kind: "after-start", run: late }], () => true);
  await new Promise((resolve) => setTimeout(resolve, 10));
  expect(late).not.toHaveBeenCalled();
});

test("one line of the log names the slow steps, and what has not ended", async () => {
  const log = vi.spyOn(console, "info").mockImplementation(() => {});
  let clock = 0;
  const times = createStartTimes(() => clock);
  const step = (label: string, run: () => unknown): StartupStep => ({ label, kind: "background", run });
  const steps = [
    step("quick", () => (clock += 10)),
    step("slow", () => (clock += 300)),
    step("hangs", () => new Promise(() => {})),
  ];
  await runStartupSteps(steps, undefined, { times });
  // The hanging step began at 310, so at 1310 it has gone on for 1000 ms. "slow" took 300, and
  // "quick" with 10 stays under the limit of 200.
  clock += 1000;
  times.tell();
  expect(log.mock.lastCall).toEqual(["[启动] 较慢的步骤: hangs 1000ms（仍在进行）、slow 300ms"]);
});
