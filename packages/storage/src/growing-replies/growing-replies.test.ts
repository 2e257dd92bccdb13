/*
 * Uses fake timers and a temporary folder to check that a second instance over the same folder,
 * standing for the next start, picks up the replies that the first one left.
 */
import { mkdtempSync, readdirSync, rmSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createGrowingReplies } from ".";

const folder = mkdtempSync(join(tmpdir(), "riziro-growing-"));
beforeEach(() => void vi.useFakeTimers());
afterEach(() => {
  vi.useRealTimers();
  rmSync(folder, { recursive: true, force: true });
});

test("a sudden end leaves each reply as it was some seconds before, once, and none that was stored", () => {
  const before = createGrowingReplies<string>(folder);
  const texts = { "core:a/b": "", stored: "", empty: undefined as string | undefined };
  // A timer reads the text only when it fires: at 3 s it writes 123, at 6 s 123456, at 9 s
  // 123456789. The one set in the tenth round is due at 12 s and never fires, so 10 is missing on
  // the disk.
  for (let second = 1; second <= 10; second++) {
    texts["core:a/b"] += second;
    texts.stored += second;
    for (const id of ["core:a/b", "stored", "empty"] as const) before.grows(id, () => texts[id]);
    vi.advanceTimersByTime(1_000);
  }
  before.drop("stored");
  expect(readdirSync(folder)).toHaveLength(1);

  const left: [string, string][] = [];
  const next = createGrowingReplies<string>(folder);
  for (let time = 0; time < 2; time++) next.recover((...reply) => left.push(reply));
  expect(left).toEqual([["core:a/b", "123456789"]]);
});

test("what could not be handed on is there for the next start", () => {
  const before = createGrowingReplies<string>(folder);
  before.grows("a", () => "一半");
  vi.advanceTimersByTime(3_000);
  vi.spyOn(console, "warn").mockImplementation(() => {});
  // The throw comes before the file is removed, so the file stays for the following instance.
  createGrowingReplies<string>(folder).recover(() => {
    throw new Error("disk full");
  });
  const take = vi.fn();
  createGrowingReplies<string>(folder).recover(take);
  expect(take).toHaveBeenCalledWith("a", "一半");
});
