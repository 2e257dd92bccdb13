/*
 * Measures how much work one frame may cause, with a clock that only `hear` moves on, so each
 * message costs exactly `takesMs`.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { hearFrame } from "./hear-frame";

test("one long answer is heard on a busy machine, and who takes all the time is not heard any more", () => {
  const frame = document.body.appendChild(document.createElement("iframe")).contentWindow!;
  onTestFinished(() => document.body.replaceChildren());
  let now = 10_000;
  vi.spyOn(performance, "now").mockImplementation(() => now);
  let takesMs = 1500;
  const heard: unknown[] = [];
  const flooded = vi.fn();
  const hear = (data: unknown) => {
    heard.push(data);
    now += takesMs;
  };
  onTestFinished(hearFrame({ frame: () => frame, hear, flooded }));
  const say = (data: string) => window.dispatchEvent(new MessageEvent("message", { data, source: frame }));

  say("long");
  takesMs = 1;
  say("short");
  expect(flooded).not.toHaveBeenCalled();
  // 1500 + 1 + 900 = 2401 ms is more than the 2000 allowed in one period: "1" is still heard, then
  // the listener removes itself and "2" and "3" reach nobody.
  takesMs = 900;
  for (const data of ["1", "2", "3"]) say(data);
  expect([heard, flooded.mock.calls.length]).toEqual([["long", "short", "1"], 1]);
});
