/*
 * Checks when `followHost` loads a value, takes a pushed one or drops an answer. A small harness
 * records what is taken and lets a test push by hand, while events on the window play the part of
 * the connection to the host.
 */
import { expect, test, vi } from "vitest";
import { followHost, readWhatIsMissing } from "./follow-host";

function follow(load: () => Promise<string>, part: { isOfSession?: true } = {}) {
  const taken: string[] = [];
  const push: { now?: (value: string) => void } = {};
  const end = followHost<string>({
    name: "Test",
    ...part,
    load,
    subscribe: (callback) => {
      push.now = callback;
      // Removing the callback lets a test see that the end also ends the subscription.
      return () => delete push.now;
    },
    take: (value) => taken.push(value),
  });
  return { taken, push, end };
}

function lineIsBack(isComplete: boolean) {
  window.dispatchEvent(new CustomEvent("riziro:line", { detail: { connected: true, isComplete } }));
}

test("an answer that a push has overtaken is dropped", async () => {
  const { taken, push, end } = follow(async () => "loaded");
  // The load has begun but its answer waits for a microtask, so this push comes first.
  push.now!("pushed");
  await Promise.resolve();
  expect(taken).toEqual(["pushed"]);
  end();
  expect(push.now).toBeUndefined();
});

test("what a broken line may have lost is loaded again, until the end", async () => {
  vi.spyOn(console, "error").mockImplementation(() => {});
  // The failed call counts too, so the first answer that arrives is "2".
  const load = vi.fn(async () => `${load.mock.calls.length}`).mockRejectedValueOnce(new Error("line broke"));
  const { taken, end } = follow(load);
  await vi.waitFor(() => expect(console.error).toHaveBeenCalled());

  // Nothing was lost on the line, yet the first load failed and its value is still missing. The
  // same event again finds nothing missing and loads nothing.
  lineIsBack(true);
  await vi.waitFor(() => expect(taken).toEqual(["2"]));
  lineIsBack(true);
  expect(load).toHaveBeenCalledTimes(2);
  lineIsBack(false);
  await vi.waitFor(() => expect(taken).toEqual(["2", "3"]));

  end();
  lineIsBack(false);
  expect(load).toHaveBeenCalledTimes(3);
});

test("a new connection to a Core reads what its sessions have anew, and the rest only where it is missing", async () => {
  const [ofSession, own] = [vi.fn(async () => "a"), vi.fn(async () => "b")];
  const ends = [follow(ofSession, { isOfSession: true }), follow(own)];
  // Lets both first loads answer; otherwise their values would still be missing below.
  await Promise.resolve();
  readWhatIsMissing({ hasSameSessions: true });
  expect([ofSession.mock.calls.length, own.mock.calls.length]).toEqual([2, 1]);
  readWhatIsMissing({ hasSameSessions: false });
  expect([ofSession.mock.calls.length, own.mock.calls.length]).toEqual([2, 1]);
  ends.forEach(({ end }) => end());
});
