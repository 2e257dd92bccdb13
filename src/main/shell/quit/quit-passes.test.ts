/*
 * Drives a quit through its passes on a fake clock. `quitWith` plays the application: a request
 * goes to `onQuitRequested`, and the application counts as ended when the latest request was not
 * cancelled. The same function serves as `askToQuitAgain`, so after one request from the test the
 * passes can raise the later ones themselves.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createQuitPasses, type QuitTable } from "./quit-passes";

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "error").mockImplementation(() => {});
  vi.spyOn(console, "info").mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

function quitWith(table: Partial<QuitTable>) {
  const steps: string[] = [];
  let ended = false;
  const request = () => {
    // A fresh flag for each request. Only a cancel that comes before `onQuitRequested` returns
    // counts, as the next step reads the flag at once.
    let cancelled = false;
    passes.onQuitRequested({ cancel: () => (cancelled = true) });
    ended = !cancelled;
  };
  // `request` uses this constant above its declaration, which works as long as no request comes
  // before the passes exist.
  const passes = createQuitPasses({
    table: { remoteCleanup: [], flush: [], services: [], ...table },
    askToQuitAgain: request,
    recordEvent: (name) => steps.push(name),
  });
  return { passes, request, steps, ended: () => ended };
}

test("three passes in order, each once, however often somebody asks", async () => {
  const order: string[] = [];
  const task = (label: string) => ({ label, run: async () => void order.push(label) });
  const quit = quitWith({ remoteCleanup: [task("remote")], flush: [task("flush")], services: [task("a"), task("b")] });
  quit.request();
  quit.request();
  // Two requests are in, yet the application is not quitting while its first pass still runs.
  expect(quit.passes.isQuitting).toBe(false);
  await vi.advanceTimersByTimeAsync(1);
  expect(order).toEqual(["remote", "flush", "a", "b"]);
  expect(quit.ended()).toBe(true);
  expect(quit.passes.isQuitting).toBe(true);
  expect(quit.steps).toEqual(["quit.remote-cleanup", "quit.cleanup-start"]);
});

test("a hanging task costs its budget and no more, and the others nothing", async () => {
  const hanging = { label: "hangs", run: () => new Promise(() => {}) };
  const saved = vi.fn();
  const quit = quitWith({ flush: [hanging, { label: "saves", run: saved }], services: [hanging] });
  quit.request();
  // The same task hangs in the flush and in the services. At 1400 ms the quit still waits and at
  // 1600 ms it is over, so the budgets of both passes together must end between the two.
  await vi.advanceTimersByTimeAsync(1400);
  expect(saved).toHaveBeenCalled();
  expect(quit.ended()).toBe(false);
  await vi.advanceTimersByTimeAsync(200);
  expect(quit.ended()).toBe(true);
});

test("a failing flush does not keep the next one from the disk, nor the application from ending", async () => {
  const saved = vi.fn();
  const quit = quitWith({
    flush: [
      { label: "fails", run: () => Promise.reject(new Error("disk full")) },
      { label: "saves", run: saved },
    ],
  });
  quit.request();
  // One millisecond is enough, since a task that fails has settled and uses up no budget.
  await vi.advanceTimersByTimeAsync(1);
  expect(saved).toHaveBeenCalled();
  expect(quit.ended()).toBe(true);
});
