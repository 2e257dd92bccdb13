/*
 * Runs the real `openKeptDrafts` against a host held in memory, whose disk can be declared full.
 * The tests drive it through fake time for the retries, through a cancelable closing event for the
 * last save, and by calling the listeners that the drafts have registered with the host. All of
 * them share the one host, so its disk is emptied before each.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { openKeptDrafts } from "./kept-drafts";

type Received = (kind: string, order: number) => void;
type Changed = (kind: string, changes: unknown[]) => void;

/**
 * Hoisted because `vi.mock` runs before the imports, and its factory needs this object.
 */
const host = vi.hoisted(() => ({
  isFull: false,
  disk: new Map<string, unknown>(),
  received: (() => {}) as Received,
  changed: (() => {}) as Changed,
  writeDraftsSync(_: string, changes: [string, unknown][]): boolean {
    // A full disk takes none of the changes, and the older values stay readable.
    if (!host.isFull) for (const [key, value] of changes) host.disk.set(key, value);
    return !host.isFull;
  },
  readDraft: async (_: string, key: string) => host.disk.get(key) ?? null,
  async writeDrafts(kind: string, changes: [string, unknown][]): Promise<void> {
    if (!host.writeDraftsSync(kind, changes)) throw new Error("磁盘已满");
  },
  // Registered by the first write, so `host.received` does nothing for these drafts before that.
  onDraftsReceived: (listener: Received) => void (host.received = listener),
  onDraftsChanged: (listener: Changed) => void (host.changed = listener),
}));
vi.mock("../../lib/desktop-api", () => ({ desktopAPI: host }));
vi.mock("./earlier-drafts", () => ({ readEarlierDrafts: async () => [] }));

beforeEach(() => {
  vi.useFakeTimers();
  // Each refused write is logged, which is expected here.
  vi.spyOn(console, "error").mockImplementation(() => {});
  host.isFull = false;
  host.disk.clear();
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

/** True when the window may close. */
const close = () => window.dispatchEvent(new Event("riziro:closing", { cancelable: true }));

test("what the disk refuses is tried again, and the newest text wins, also for who reads it meanwhile", async () => {
  const drafts = openKeptDrafts<string>("chat", "草稿");
  host.disk.set("a", "零");
  host.isFull = true;
  drafts.write([["a", "一"]]);
  await vi.advanceTimersByTimeAsync(100);
  drafts.write([["a", "一二"]]);
  // The retry of "一" at 2000 ms finds a newer text and sends nothing; that of "一二" at 2100 ms is
  // refused again and comes back at 4100 ms, within the next advance.
  await vi.advanceTimersByTimeAsync(3_000);
  expect(await drafts.read("a")).toBe("一二");
  host.isFull = false;
  await vi.advanceTimersByTimeAsync(3_000);
  expect(host.disk.get("a")).toBe("一二");
  expect(close()).toBe(true);
});

test("a window stays open once for what could not be saved, also for the last words of its editors", async () => {
  const drafts = openKeptDrafts<string>("agent", "草稿");
  const giveLastWords = () => drafts.write([["a", "最后一句"]]);
  // Added after the drafts' own listener, so the words arrive when that one has already run, and
  // `write` itself must save them synchronously.
  window.addEventListener("riziro:closing", giveLastWords);
  host.isFull = true;
  expect(close()).toBe(false);
  host.isFull = false;
  expect(close()).toBe(true);
  expect(host.disk.get("a")).toBe("最后一句");
  host.isFull = true;
  // Whoever closes again so soon has read what will be lost.
  expect(close()).toBe(true);
  window.removeEventListener("riziro:closing", giveLastWords);
});

test("another window's text shows, unless the host heard it before this window's", () => {
  const drafts = openKeptDrafts<string>("chat", "草稿");
  const take = vi.fn();
  drafts.follow(take);
  drafts.write([["a", "这里"]]);
  // The host has not confirmed write 1 yet, so this change counts as older and is dropped.
  host.changed("chat", [["a", "那里，更早"]]);
  expect(take).not.toHaveBeenCalled();
  host.received("chat", 1);
  host.changed("agent", [["a", "别的"]]);
  host.changed("chat", [["a", "那里，更晚"]]);
  // One call with one argument, the list of changes: neither the earlier text nor the other kind
  // came through.
  expect(take.mock.calls).toEqual([[[["a", "那里，更晚"]]]]);
});
