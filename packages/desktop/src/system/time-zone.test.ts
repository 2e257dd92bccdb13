import { expect, onTestFinished, test, vi } from "vitest";
import { followTimeZone } from "./time-zone";

test("who travels is noticed, and a zone that was given to the process stays", () => {
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const given = process.env["TZ"];
  const { onTimeZone, end } = followTimeZone();
  onTestFinished(() => {
    end();
    vi.useRealTimers();
    if (given === undefined) delete process.env["TZ"];
    else process.env["TZ"] = given;
  });
  const changed = vi.fn();
  onTimeZone(changed);
  vi.advanceTimersByTime(60_000);
  expect(changed).not.toHaveBeenCalled();
  process.env["TZ"] = "Asia/Kathmandu";
  vi.advanceTimersByTime(60_000);
  expect(changed).toHaveBeenCalledOnce();
  expect(process.env["TZ"]).toBe("Asia/Kathmandu");
  // What the process was not given it asks its system for.
  delete process.env["TZ"];
  vi.advanceTimersByTime(60_000);
  expect(changed).toHaveBeenCalledTimes(2);
  expect(process.env["TZ"]).toBeUndefined();
});
