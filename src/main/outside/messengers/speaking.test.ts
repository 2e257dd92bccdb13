/*
 * Fake time runs the retry loop of `createSpeaking` through hours of failure, and `splitText` is
 * checked on its own. The `failure` variable decides whether each attempt throws, so one message
 * can be followed from outage to delivery.
 */
import { HttpFailure } from "@riziro/desktop/network";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createSpeaking, splitText } from "./speaking";

const HOUR = 3_600_000;

beforeEach(() => {
  vi.useFakeTimers();
  vi.spyOn(console, "warn").mockImplementation(() => {});
});
afterEach(() => void vi.useRealTimers());

test("what is said arrives after a night without a network, and a platform that never manages it is given up", async () => {
  let failure: Error | undefined = new HttpFailure("unreachable", "网络无法到达");
  const sent: string[] = [];
  const say = createSpeaking(100, (_, piece) => async () => {
    if (failure) throw failure;
    sent.push(piece);
  });
  const said = say("chat", "构建失败了，要重试吗？");
  await vi.advanceTimersByTimeAsync(9 * HOUR);
  // The lid was closed while one was under way.
  failure = new HttpFailure("cut-off", "连接中断了");
  // Moving the clock fires no timers, as in a sleep; the pending retry runs with the advance that
  // follows.
  vi.setSystemTime(Date.now() + 9 * HOUR);
  await vi.advanceTimersByTimeAsync(60_000);
  failure = undefined;
  await vi.advanceTimersByTimeAsync(30_000);
  await said;
  expect(sent).toEqual(["构建失败了，要重试吗？"]);

  // An ordinary error counts towards the 35 failures. The 34 pauses between them add up to about
  // 901 seconds, well within the hour.
  failure = new Error("HTTP 502");
  const lost = expect(say("chat", "还在")).rejects.toThrow("502");
  await vi.advanceTimersByTimeAsync(HOUR);
  await lost;
});

test.each([
  ["短", 10, ["短"]],
  ["一二三四\n五六七八", 6, ["一二三四\n", "五六七八"]],
  ["abc😀def", 4, ["abc", "😀de", "f"]],
  ["abcdefgh", 4, ["abcd", "efgh"]],
])("%j in pieces of %i", (text, most, pieces) => {
  expect(splitText(text, most)).toEqual(pieces);
});
