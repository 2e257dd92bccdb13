/*
 * Drives followTimeZone by changing the TZ variable and moving a faked interval on, while a
 * counting listener shows whether a change was told. The variable belongs to the whole process, so
 * follow puts it back when a test has finished, after the timer has ended. One test runs
 * everywhere but on Windows, the other on Windows alone.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { followTimeZone } from "./time-zone";

function follow(settings?: () => string) {
  // Just the interval is faked, so a child process that a look waits for still runs in real time.
  vi.useFakeTimers({ toFake: ["setInterval", "clearInterval"] });
  const given = process.env["TZ"];
  const { onTimeZone, end } = followTimeZone(settings);
  onTestFinished(() => {
    end();
    vi.useRealTimers();
    // Assigning undefined would leave the text "undefined" in the variable.
    if (given === undefined) delete process.env["TZ"];
    else process.env["TZ"] = given;
  });
  const changed = vi.fn();
  onTimeZone(changed);
  return changed;
}

test.skipIf(process.platform === "win32")("who travels is noticed, and a zone that was given stays", async () => {
  const changed = follow();
  // Six looks of 10 000 ms each; a change is still told once, because the first look remembers the
  // new zone.
  await vi.advanceTimersByTimeAsync(60_000);
  expect(changed).not.toHaveBeenCalled();
  process.env["TZ"] = "Asia/Kathmandu";
  await vi.advanceTimersByTimeAsync(60_000);
  expect(changed).toHaveBeenCalledOnce();
  expect(process.env["TZ"]).toBe("Asia/Kathmandu");
  // What the process was not given it asks its system for.
  delete process.env["TZ"];
  await vi.advanceTimersByTimeAsync(60_000);
  expect(changed).toHaveBeenCalledTimes(2);
  expect(process.env["TZ"]).toBeUndefined();
});

test.runIf(process.platform === "win32")(
  "on Windows the system's own zone holds, before and after a journey",
  async () => {
    const zone = () => Intl.DateTimeFormat().resolvedOptions().timeZone;
    const before = zone();
    let settings = "home";
    const changed = follow(() => settings);
    await vi.advanceTimersByTimeAsync(60_000);
    expect(zone()).toBe(before);
    // As after a journey from there: Node.js has not noticed that the system is elsewhere.
    process.env["TZ"] = "Asia/Kathmandu";
    // The zone now stays at Kathmandu until a look has asked a new process.
    delete process.env["TZ"];
    settings = "abroad";
    await vi.advanceTimersByTimeAsync(10_000);
    await vi.waitFor(() => expect(zone()).toBe(before), { timeout: 20_000 });
    // The look compares zones after asking, so the detour goes unnoticed.
    expect(changed).not.toHaveBeenCalled();
    expect(process.env["TZ"]).toBeUndefined();
  },
);
