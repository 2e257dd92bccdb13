/*
 * Drives the run stream, the binding log and the saving news with an in-memory desktop and a real
 * temporary folder. Each stream test builds its own two windows and then changes a shared state
 * object to say which window shows the session, whether it still runs and whether the windows are
 * away. Payloads go in through emit, and what replayActiveStreams returns is compared with what
 * the pages received. Messages to pages are awaited by polling, while timed behaviour runs on fake
 * timers.
 */
import { mkdtempSync, readdirSync, readFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import type { DesktopWindow } from "@riziro/desktop";
import { createMemoryDesktop } from "@riziro/desktop/memory";
import type { AgentStreamPayload } from "@riziro/shared/messages";
import { afterAll, expect, test, vi } from "vitest";
import { removeFolder } from "../../../../../tools/testing/remove-folder";
import { createRunStream } from ".";
import { createStreamBindingLog } from "./binding-log";
import { createSavingNews } from "./saving-news";

/**
 * One folder serves the whole file; the subfolders "windows" and "small" keep the stream's log
 * apart from the one whose files are counted.
 */
const folder = mkdtempSync(join(tmpdir(), "riziro-stream-"));
afterAll(() => removeFolder(folder));

async function twoWindows() {
  const desktop = createMemoryDesktop();
  const first = await desktop.windows.open({ address: "app:///index.html" });
  const second = await desktop.windows.open({ address: "app:///index.html" });
  // The ports below read this object at each call, so a test can change it after the stream
  // exists. At first only the first window shows the session.
  const state = { showing: [first] as DesktopWindow[], isActive: true, isAway: false };
  const stream = createRunStream({
    contextUsage: { observe() {}, windowOf: () => undefined },
    windows: {
      sendToAll: desktop.messages.sendToAll,
      sendToOthers: desktop.messages.sendToOthers,
      // While away, an open window counts as gone too, so the next lookup of its binding drops it.
      has: (window) => !window.isClosed && !state.isAway,
      primary: () => (state.isAway ? undefined : first),
      showing: () => state.showing,
    },
    bindingLogPath: join(folder, "windows", "binding.log"),
    isActive: () => state.isActive,
  });
  const heardBy = ({ page }: typeof first) => page.received("agent:stream:event").map(([{ payload }]) => payload);
  return { stream, first, second, state, heardBy };
}

const words = (uuid: string, text: string): AgentStreamPayload => ({
  kind: "sdk_message",
  message: { type: "assistant", uuid, message: { content: [{ type: "text", text }] } },
});

test("a stream moves only to a window that has its tab, which hears the newest form of each message", async () => {
  const { stream, first, second, state, heardBy } = await twoWindows();
  stream.open("s", first);
  // "a" comes twice under one uuid. A replay has the newer text in the older place: 一一, then 二.
  for (const payload of [words("a", "一"), words("b", "二"), words("a", "一一")]) stream.emit("s", payload);

  // Neither call may take the stream: the first names no session, and the second names "s" while
  // its holder still shows it.
  expect([stream.replayActiveStreams(second), stream.replayActiveStreams(second, ["s"])]).toEqual([[], []]);
  // All the same it hears that the session is at work.
  await expect
    .poll(() => second.page.received("agent:session-activity-invalidated"))
    .toContainEqual([{ sessionId: "s" }]);
  // Now both windows show the session, as while a tab moves, and the one that asks wins.
  state.showing.push(second);
  expect(stream.replayActiveStreams(second, ["s"])).toMatchObject([{ sessionId: "s", active: true }]);
  stream.emit("s", words("c", "三"));

  await expect.poll(() => heardBy(second)).toEqual([words("a", "一一"), words("b", "二"), words("c", "三")]);
  // The former window keeps its three live messages, never hears "c", and is told once that it
  // lost the session.
  expect([heardBy(first).length, first.page.received("agent:session-released")]).toEqual([3, [["s"]]]);
});

test("a turn that has ended is replayed once, and its end never closes the backlog of the next", async () => {
  const { stream, first, state, heardBy } = await twoWindows();
  const earlier = stream.open("s");
  const later = stream.open("s");
  // The earlier turn closes while the later one is open; the completion emitted next must still
  // land in the backlog.
  earlier.close();
  stream.emit("s", { kind: "run_complete", completion: { sessionId: "s", messages: [], stoppedByUser: false } });
  later.close();
  state.isActive = false;

  expect(stream.replayActiveStreams(first)).toEqual([{ sessionId: "s", active: false, hasTerminalEvent: true }]);
  expect(stream.replayActiveStreams(first)).toEqual([]);
  // One completion was emitted: it is heard once live and once from the replay.
  await expect.poll(() => heardBy(first)).toHaveLength(2);
});

test("the end of a turn waits for a window that worked with another Core meanwhile", async () => {
  const { stream, first, state, heardBy } = await twoWindows();
  // Faked before the stream opens, so that a timer set from here on obeys the hour that is
  // advanced below.
  vi.useFakeTimers();
  const backlog = stream.open("s", first);
  // With no window present, showing or primary, nothing can receive the end of the turn.
  Object.assign(state, { isAway: true, showing: [] });
  const ends: AgentStreamPayload[] = [
    { kind: "run_complete", completion: { sessionId: "s", messages: [], stoppedByUser: false } },
    { kind: "riziro_event", event: { type: "run_idle", sessionId: "s" } },
  ];
  for (const payload of [words("a", "一"), ...ends]) stream.emit("s", payload);
  backlog.close();
  vi.advanceTimersByTime(3_600_000);
  vi.useRealTimers();

  Object.assign(state, { isAway: false, isActive: false });
  // Counted before the replay, so that the slice below holds only what the replay sends. The words
  // "a" are not among it, just the two ends.
  const before = heardBy(first).length;
  expect(stream.replayActiveStreams(first)).toMatchObject([{ sessionId: "s", active: false }]);
  await expect.poll(() => heardBy(first).slice(before)).toEqual(ends);
  expect(stream.replayActiveStreams(first)).toEqual([]);
});

test("news of a session that has not run reaches every window", async () => {
  const { stream, first, second, heardBy } = await twoWindows();
  // No turn was opened for "s", so no window is bound to it, and even the one that does not show
  // it hears the news.
  stream.emitEvent("s", { type: "history_rewritten" });
  await expect.poll(() => [first, second].map((window) => heardBy(window).length)).toEqual([1, 1]);
});

test("the log of bindings keeps one older file, and no line that is too long", async () => {
  const path = join(folder, "small", "binding.log");
  const log = createStreamBindingLog(path, 4000);
  for (let count = 0; count < 60; count++) await log({ kind: "bind", sessionId: `s${count}`, to: "w" });
  // The id alone fills the limit of 4000, so this entry is left out and s59 stays the last line.
  await log({ kind: "bind", sessionId: "s".repeat(4000), to: "w" });

  expect(readdirSync(join(folder, "small"))).toEqual(["binding.log", "binding.log.1"]);
  expect(JSON.parse(readFileSync(path, "utf8").trim().split("\n").at(-1)!)).toMatchObject({ sessionId: "s59" });
});

test("steps that are stored one soon after another are told as one, and trouble at once", () => {
  vi.useFakeTimers();
  const told: string[] = [];
  const hear = createSavingNews((sessionId, status) => told.push(`${sessionId} ${status}`));
  // "saved" at 900 ms would be told at 1900, but "pending" at 1800 cancels it and is itself not
  // told. "saved" at 2700 is due at 3700, and the loop ends at 3600.
  for (const status of ["pending", "saved", "pending", "saved"] as const) {
    hear("a", status);
    vi.advanceTimersByTime(900);
  }
  hear("b", "pending");
  hear("b", "failed");
  expect(told).toEqual(["a pending", "b pending", "b failed"]);
  // Reaches 3700, where the waiting "saved" is told. No timer is left then, so the next "pending"
  // is told again.
  vi.advanceTimersByTime(100);
  hear("a", "pending");
  expect(told.slice(3)).toEqual(["a saved", "a pending"]);
  vi.useRealTimers();
});
