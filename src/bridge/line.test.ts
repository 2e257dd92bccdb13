/*
 * Runs a line against a fake WebSocket while the test plays the host: it answers frames, closes
 * sockets and reads what the page sent. Each test starts with a fresh line and one socket on which
 * the host has not yet said `connected`, so nothing goes out until the test answers with that
 * frame. Timers are fake, which lets pauses and confirmations be measured exactly.
 */
import {
  createFrameReader,
  parcelMarks,
  toMessages,
  type FrameFromHost,
  type FrameFromPage,
} from "@riziro/shared/wire";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { openLine, type HostLine, type LineEvents } from "./line";

/** Stands for the browser's WebSocket; the test is the host. */
class HostSocket {
  static readonly all: HostSocket[] = [];
  readonly frames: FrameFromPage[] = [];
  readonly received: string | null;
  /**
   * Puts what the line sends back together into frames, so that tests compare frames and not their
   * encoding.
   */
  readonly send = createFrameReader<FrameFromPage>((frame) => this.frames.push(frame)) as (data: string) => void;
  onmessage!: (event: { data: unknown }) => void;
  onclose!: () => void;

  constructor(address: string) {
    this.received = new URL(address).searchParams.get("received");
    HostSocket.all.push(this);
  }

  /**
   * Delivers in the same turn: while no parcel is being fetched, the line has handled the frame
   * when this returns.
   */
  answer(frame: FrameFromHost): void {
    for (const data of toMessages(frame)) this.onmessage({ data });
  }
}

/**
 * The line opens a new socket after a break, so the current one is the last.
 */
const latest = () => HostSocket.all.at(-1)!;
const events = { push: vi.fn(), save: vi.fn(), changed: vi.fn() } satisfies LineEvents;
let line: HostLine;

beforeEach(() => {
  vi.useFakeTimers();
  vi.clearAllMocks();
  vi.stubGlobal("WebSocket", HostSocket);
  HostSocket.all.length = 0;
  // Comes after the stub, since `openLine` connects at once.
  line = openLine("ticket", events);
});

afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

test("what is said before the line is open goes out in order once it is", async () => {
  const call = line.call("settings:get", []);
  line.notify("settings:renderer-ready", []);
  expect(latest().frames).toEqual([]);
  latest().answer(["connected", true]);
  expect(latest().frames).toEqual([
    ["call", 1, "settings:get", []],
    ["notice", "settings:renderer-ready", []],
  ]);
  latest().answer(["answer", 1, { theme: "dark" }]);
  expect(await call).toEqual({ theme: "dark" });
});

test("what waited for a large message is read as if it came one after the other", async () => {
  const request = {
    open() {},
    setRequestHeader() {},
    send() {},
    status: 200,
    response: new ArrayBuffer(),
    onload() {},
  };
  vi.stubGlobal("XMLHttpRequest", function () {
    return request;
  });
  latest().answer(["connected", true]);
  const seen: string[] = [];
  void line.call("settings:get", []).finally(() => seen.push("answer"));
  events.push.mockImplementation((name) => seen.push(name));
  latest().onmessage({ data: `${parcelMarks.text}1` });
  // Resolving the call reaches `seen` in a microtask. If the push behind it were read in the same
  // turn, it would be seen before the answer.
  latest().answer(["answer", 1, {}]);
  latest().answer(["push", "settings:developer-settings-changed", []]);
  request.response = new TextEncoder().encode(JSON.stringify(["push", "planning:changed", []])).buffer;
  // The parcel arrives here, after two further messages have queued up behind it.
  request.onload();
  await vi.waitFor(() => expect(seen).toEqual(["planning:changed", "answer", "settings:developer-settings-changed"]));
});

test("a large text comes whole, wherever it is cut to be decoded", async () => {
  // One round of the text is 3 + 3 + 4 = 10 bytes in UTF-8, 15 million together, which makes four
  // pieces of at most 4 MiB. With 13 bytes of JSON in front, the three cuts fall 1, 5 and 9 bytes
  // into a round: inside the mark, inside 字 and inside 😀.
  const text = "\ufeff字😀".repeat(1_500_000);
  const response = new TextEncoder().encode(JSON.stringify(["answer", 1, text])).buffer;
  const request = {
    open() {},
    setRequestHeader() {},
    send: () => request.onload(),
    status: 200,
    response,
    onload() {},
  };
  vi.stubGlobal("XMLHttpRequest", function () {
    return request;
  });
  const call = line.call("settings:get", []);
  latest().answer(["connected", true]);
  latest().onmessage({ data: `${parcelMarks.text}1` });
  // Compared outside the matcher, since a mismatch would otherwise print millions of characters.
  expect((await call) === text).toBe(true);
});

test("a break fails the waiting calls, repeats none of them, and the line comes back by itself", async () => {
  latest().answer(["connected", true]);
  latest().answer(["push", "settings:system-theme-changed", [true]]);
  const broken = line.call("window:close", []);
  latest().onclose();
  await expect(broken).rejects.toThrow("连接中断");
  expect(HostSocket.all).toHaveLength(2);
  // The one push counted on the first connection is named in the address of the second.
  expect(latest().received).toBe("1");

  const meanwhile = line.call("updater:acknowledge", []);
  latest().answer(["connected", false]);
  // Call 1 is absent: it went out before the break and has already failed.
  expect(latest().frames).toEqual([["call", 2, "updater:acknowledge", []]]);
  latest().answer(["failure", 2, { message: "窗口已关闭", code: "E_CLOSED" }]);
  await expect(meanwhile).rejects.toMatchObject({ message: "窗口已关闭", code: "E_CLOSED" });
  // A break says nothing about lost pushes, so `isComplete` falls back to true there; the false
  // comes from the second `connected` frame.
  expect(events.changed.mock.calls).toEqual([
    [true, true],
    [false, true],
    [true, false],
  ]);
});

test("while the host is gone calls fail soon, notices wait, and attempts become rarer", async () => {
  line.notify("settings:renderer-ready", []);
  const call = line.call("settings:get", []);
  latest().onclose();
  await expect(call).rejects.toThrow("连接不上");
  const pauses: number[] = [];
  for (let attempt = 1; attempt <= 10; attempt++) {
    const start = Date.now();
    while (HostSocket.all.length === attempt) vi.advanceTimersToNextTimer();
    pauses.push(Date.now() - start);
    latest().onclose();
  }
  // Each pause is twice the last plus 50 ms: 3150 would give 6350, which the limit cuts to 5000.
  expect(pauses).toEqual([0, 50, 150, 350, 750, 1550, 3150, 5000, 5000, 5000]);
  vi.advanceTimersToNextTimer();
  latest().answer(["connected", true]);
  // The call failed and left the queue at the first close; the notice outlasted eleven of them.
  expect(latest().frames).toEqual([["notice", "settings:renderer-ready", []]]);
});

test("pushes are confirmed soon, and at once when many come", () => {
  latest().answer(["connected", true]);
  for (let push = 0; push < 17; push++) latest().answer(["push", "settings:system-theme-changed", [true]]);
  // The sixteenth push is confirmed at once; the seventeenth starts a timer of its own.
  expect(latest().frames).toEqual([["received", 16]]);
  vi.advanceTimersByTime(200);
  expect(latest().frames).toEqual([
    ["received", 16],
    ["received", 17],
  ]);
  expect(events.push).toHaveBeenCalledTimes(17);
});

test("a page that has saved says so", () => {
  latest().answer(["connected", true]);
  // True only while nothing has gone out, so `saved` with true proves that saving came before the
  // reply.
  events.save.mockImplementation(() => latest().frames.length === 0);
  latest().answer(["save"]);
  expect(latest().frames).toEqual([["saved", true]]);
});
