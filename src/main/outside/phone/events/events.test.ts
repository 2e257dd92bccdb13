/*
 * Plays agents and phones against one shared feed, with no network: events go in through `take`,
 * and what a reader is sent lands in an array.
 */
import { afterEach, expect, test, vi } from "vitest";
import { createEventFeed } from ".";

const feed = createEventFeed();
afterEach(() => {
  feed.clear();
  vi.useRealTimers();
});

const say = (text: string, fields = {}) => {
  const message = { type: "assistant" as const, uuid: "1", message: { content: [{ type: "text" as const, text }] } };
  feed.take("s", { kind: "sdk_message", message: { ...message, ...fields } });
};
function connect() {
  const frames: string[] = [];
  const reader = feed.connect({ send: (frame) => frames.push(frame), overflow: () => {} });
  return { reader, frames };
}

test("a turn that was taken back is not restored", () => {
  say("好");
  const before = connect();
  expect(before.reader.restore([], null)).toMatchObject({ replayed: 1, sessions: [{ sessionId: "s", active: true }] });
  feed.take("s", { kind: "riziro_event", event: { type: "history_rewritten" } });
  // A new phone has to ask: a restore starts after the last event sent to its reader, and the
  // first one has already had it.
  expect(connect().reader.restore([], null)).toMatchObject({ replayed: 0, sessions: [] });
  before.reader.leave();
});

test("a growing answer comes at a pace, and its last word at once", () => {
  vi.useFakeTimers();
  const { reader, frames } = connect();
  // Without this the reader would queue everything, as the steps below last 2 seconds and the
  // fallback comes after 5.
  reader.resume(null);
  for (let length = 1; length <= 100; length++) {
    say("长".repeat(length * 100), { _partial: true });
    vi.advanceTimersByTime(20);
  }
  expect(frames.length).toBeGreaterThan(4);
  expect(frames.length).toBeLessThan(12);
  // The same uuid without `_partial` discards the version still held, then passes at once.
  say("说完了");
  expect(frames.at(-1)).toContain("说完了");
  reader.leave();
});
