/*
 * Drives the quit passes through a simulated quit request and checks their order, their time
 * budgets and what happens when work fails, hangs or is still unsaved. Each request either gets
 * cancelled or ends the application, and a finished pass makes the next request by itself. Time is
 * faked, so budgets run out only when a test advances the clock.
 */
import { createMemoryDesktop } from "@riziro/desktop/memory";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createQuitPasses, type QuitHold, type QuitTable } from "./quit-passes";
import { createUnsavedWork } from "./unsaved-work";

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "error").mockImplementation(() => {});
  vi.spyOn(console, "info").mockImplementation(() => {});
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/**
 * Never holds, so requests go straight to the passes and ask is not reached.
 */
const nothingUnsaved: QuitHold = { holds: () => false, ask: async () => true };

function quitWith(table: Partial<QuitTable>, hold = nothingUnsaved) {
  const steps: string[] = [];
  let ended = false;
  // Serves both as the person's request and as the one the passes make again. The end is reached
  // when a request comes through without being cancelled.
  const request = () => {
    let cancelled = false;
    passes.onQuitRequested({ cancel: () => (cancelled = true) });
    ended = !cancelled;
  };
  const passes = createQuitPasses({
    table: { remoteCleanup: [], flush: [], services: [], ...table },
    hold,
    askToQuitAgain: request,
    recordEvent: (name) => steps.push(name),
  });
  return { passes, request, steps, ended: () => ended };
}

test("three passes in order, each once, however often somebody asks", async () => {
  const order: string[] = [];
  const task = (label: string) => ({ label, run: async () => void order.push(label) });
  const quit = quitWith({ remoteCleanup: [task("remote")], flush: [task("flush")], services: [task("a"), task("b")] });
  // The first request starts the first pass. The second finds it running, is cancelled as well and
  // starts nothing.
  quit.request();
  quit.request();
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
  // The flush budget is 1500 ms: at 1400 the hanging task still holds the end, at 1600 it no
  // longer does. The hanging service adds nothing, as services are not awaited.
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
  await vi.advanceTimersByTimeAsync(1);
  expect(saved).toHaveBeenCalled();
  expect(quit.ended()).toBe(true);
});

test("what the disk refuses holds the end until it is saved or given up, and nothing stops before that", async () => {
  const desktop = createMemoryDesktop();
  let refused = ["「周报」（磁盘空间不足）"];
  const hold = createUnsavedWork({ desktop, list: () => refused, save: async () => {} });
  // Stopping the agents leaves something new unsaved, so the hold applies again after the end has
  // begun.
  const stopAgents = vi.fn(() => void (refused = ["「月报」（磁盘空间不足）"]));
  const quit = quitWith({ remoteCleanup: [{ label: "agents", run: stopAgents }] }, hold);
  desktop.dialogs.answerNext("showMessage", 0);
  quit.request();
  // Joins the question already open, which is why only one message is expected below.
  quit.request();
  await vi.advanceTimersByTimeAsync(1);
  expect(desktop.dialogs.asked("showMessage")).toEqual([
    expect.objectContaining({
      text: expect.stringContaining("「周报」（磁盘空间不足）的新消息还没能写入磁盘") as string,
    }),
  ]);
  expect([stopAgents.mock.calls.length, quit.passes.hasBegun, quit.ended()]).toEqual([0, false, false]);

  // The disk is back for a moment, and refuses the last words of the agents.
  refused = [];
  // The first answer tries again and meets the same refusal, the second gives the messages up.
  // With the earlier refusal to quit that makes three questions, and the cancel button reads
  // differently once the end has begun.
  desktop.dialogs.answerNext("showMessage", 0);
  desktop.dialogs.answerNext("showMessage", 1);
  quit.request();
  await vi.advanceTimersByTimeAsync(1);
  expect(stopAgents).toHaveBeenCalledOnce();
  expect(desktop.dialogs.asked("showMessage").map(({ buttons, cancelButton }) => buttons?.[cancelButton!])).toEqual([
    "不退出",
    "重试",
    "重试",
  ]);
  expect(quit.ended()).toBe(true);
});
