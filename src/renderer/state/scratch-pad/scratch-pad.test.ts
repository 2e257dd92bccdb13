/*
 * Drives the keeper of the notes through the atom that a view writes to, with fake timers and a
 * mocked host. host.saves records the accepted pairs of text and base, whether a timer or the
 * closing window sent them. beforeEach lets the first load finish, since text typed before that is
 * not saved.
 */
import { createStore } from "jotai";
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { keepScratchPad, scratchPadContentAtom, scratchPadSaveFailedAtom, scratchPadFailureAtom } from "./scratch-pad";

const host = vi.hoisted(() => ({
  text: "",
  saves: [] as unknown[][],
  // The mocked onCatalogChanged puts the keeper's reload here, so calling it plays a save in
  // another window.
  changedElsewhere: () => {},
  loadScratchPad: vi.fn(async () => host.text),
  saveScratchPad: vi.fn(async (text: string, base: string) => Boolean(host.saves.push([text, base]))),
  saveScratchPadSync: (text: string, base: string) => Boolean(host.saves.push([text, base])),
}));
vi.mock("../../lib/desktop-api", () => ({ desktopAPI: host }));
vi.mock("../catalog-changes", () => ({
  onCatalogChanged: (_: string, changed: () => void) => {
    host.changedElsewhere = changed;
    return () => {};
  },
}));

let store: ReturnType<typeof createStore>;
let end: () => void;
const type = (text: string) => store.set(scratchPadContentAtom, text);

beforeEach(async () => {
  vi.useFakeTimers();
  vi.spyOn(console, "error").mockImplementation(() => {});
  Object.assign(host, { text: "a", saves: [] });
  store = createStore();
  end = keepScratchPad(store);
  await vi.advanceTimersByTimeAsync(0);
});
afterEach(() => {
  end();
  vi.useRealTimers();
});

test("what is typed is saved twice a second, with the text that it began from", async () => {
  // Typing does not put off the timer set at 0 ms: it fires at 500 with "abc". "abcd" comes at 600
  // and is saved at 1,100, with "abc" as its base.
  for (const text of ["ab", "abc", "abcd"]) {
    type(text);
    await vi.advanceTimersByTimeAsync(300);
  }
  await vi.advanceTimersByTimeAsync(500);
  expect(host.saves).toEqual([
    ["abc", "a"],
    ["abcd", "abc"],
  ]);
});

test("a window that closes saves the last words, and one whose user took them back saves that", async () => {
  type("ab");
  // This equals the base again, yet "ab" still waits in the queue, so "a" must replace it and be
  // sent.
  type("a");
  window.dispatchEvent(new Event("riziro:closing"));
  expect(host.saves).toEqual([["a", "a"]]);
});

test("another window's text shows, but never in the middle of a change", async () => {
  type("mine");
  host.text = "mine and theirs";
  host.changedElsewhere();
  await vi.advanceTimersByTimeAsync(400);
  expect(store.get(scratchPadContentAtom)).toBe("mine");
  await vi.advanceTimersByTimeAsync(100);
  expect(store.get(scratchPadContentAtom)).toBe("mine and theirs");
});

test("a failed save is known, and tried again with the text that the host still has", async () => {
  // This one answer replaces the recording function, so the refused save leaves nothing in
  // host.saves.
  host.saveScratchPad.mockResolvedValueOnce(false);
  type("ab");
  await vi.advanceTimersByTimeAsync(500);
  expect(store.get(scratchPadSaveFailedAtom)).toBe(true);
  await vi.advanceTimersByTimeAsync(5_000);
  expect(store.get(scratchPadSaveFailedAtom)).toBe(false);
  expect(host.saves).toEqual([["ab", "a"]]);
});

test("notes that could not be read are not written over", async () => {
  // Ends the keeper from beforeEach. The next one never loads its text, so typing queues nothing
  // and closing finds nothing to send.
  end();
  host.loadScratchPad.mockRejectedValueOnce(new Error("unreadable"));
  store = createStore();
  end = keepScratchPad(store);
  await vi.advanceTimersByTimeAsync(0);
  expect(store.get(scratchPadFailureAtom)).toBe("unreadable");
  type("new");
  await vi.advanceTimersByTimeAsync(1_000);
  window.dispatchEvent(new Event("riziro:closing"));
  expect(host.saves).toEqual([]);
});
