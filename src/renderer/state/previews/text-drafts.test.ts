/*
 * Runs the drafts against a map that stands for the store on disk and a hook that plays the other
 * windows. Text goes from `keepDraft` into memory at once and into `stored` only when its timer
 * fires or something writes it directly. Drafts in memory last from test to test, so the tests use
 * different paths.
 */
import { expect, onTestFinished, test, vi } from "vitest";
import { draftOf, followDrafts, keepDraft, moveDrafts, tellOfDrafts } from "./text-drafts";

/**
 * Mocks are lifted above the imports, so what their factory uses has to be hoisted with them.
 */
const { stored, others } = vi.hoisted(() => ({
  stored: new Map<string, unknown>(),
  others: { write: (_: [string, unknown][]) => {} },
}));
vi.mock("../drafts/kept-drafts", () => ({
  openKeptDrafts: () => ({
    readAll: async () => new Map(stored),
    read: async (key: string) => stored.get(key),
    // Null is how a draft's removal is written, so it deletes the key instead of storing a value.
    write: (changes: [string, unknown][]) =>
      changes.forEach(([key, value]) => (value === null ? stored.delete(key) : stored.set(key, value))),
    follow: (take: typeof others.write) => {
      others.write = take;
      return () => {};
    },
  }),
}));

test("what was changed in a file of a Core is not shown in the file at the same path here, or on another Core", () => {
  const filePath = "/home/li/app/README.md";
  const draft = { basedOn: "a", text: "b" };
  keepDraft({ filePath, sessionId: "core:a%3Ab:s" }, draft);
  expect(draftOf({ filePath, sessionId: "core:a%3Ab:t" })).toBe(draft);
  // The Core's id is encoded in the key: "a%3Ab" in the session stands for "a:b", which is not the
  // Core "a".
  for (const sessionId of ["s", undefined, "core:a:s"]) expect(draftOf({ filePath, sessionId })).toBeUndefined();
});

test("a file on Windows has one text, whichever slashes its path has", async () => {
  const draft = { basedOn: "a", text: "b" };
  for (const sessionId of ["s", "core:a:s"]) {
    keepDraft({ filePath: "C:\\工作\\notes.txt", sessionId }, draft);
    expect(draftOf({ filePath: "C:/工作/notes.txt", sessionId })).toBe(draft);
  }
  await moveDrafts({ from: "C:/工作", to: "C:/资料" }, "s");
  expect(draftOf({ filePath: "C:\\资料/notes.txt" })).toBe(draft);
});

test("what was changed in a file goes where the file goes, and never takes the place of other text", async () => {
  const [a, b, earlier] = ["a", "b", "earlier"].map((text) => ({ basedOn: "", text }));
  keepDraft({ filePath: "/p/docs/a.md" }, a);
  keepDraft({ filePath: "/p/b.md" }, b);
  // Put only into the store, as by an earlier start: a move has to carry drafts that this window
  // has never loaded.
  stored.set("/p/docs/earlier.md", earlier);
  await moveDrafts({ from: "/p/docs", to: "/p/文档" }, "s");
  expect(draftOf({ filePath: "/p/文档/a.md" })).toBe(a);
  expect(stored.get("/p/文档/earlier.md")).toBe(earlier);
  expect(stored.has("/p/docs/earlier.md")).toBe(false);
  // The new place already has text b, so the move skips this draft and both stay under their own
  // paths.
  await moveDrafts({ from: "/p/文档/a.md", to: "/p/b.md" }, "s");
  expect(draftOf({ filePath: "/p/文档/a.md" })).toBe(a);
  expect(draftOf({ filePath: "/p/b.md" })).toBe(b);
});

test("a file that is open in two windows has one text, which neither overwrites with an older one", () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  followDrafts();
  const file = { filePath: "/p/notes.txt" };
  const [a, ab, abc] = ["a", "ab", "abc"].map((text) => ({ basedOn: "", text }));
  keepDraft(file, a);
  vi.runAllTimers();
  // The timer has fired and nothing waits to be written, so the other window's text is taken over.
  others.write([[file.filePath, ab]]);
  tellOfDrafts([file]);
  vi.runAllTimers();
  expect(stored.get(file.filePath)).toEqual({ ...ab, isTold: true });

  keepDraft(file, abc);
  // Here abc still waits for its timer, so the removal from the other window is ignored. Once it
  // is written, the same message does remove it.
  others.write([[file.filePath, null]]);
  expect(draftOf(file)).toBe(abc);
  vi.runAllTimers();
  others.write([[file.filePath, null]]);
  vi.runAllTimers();
  expect(draftOf(file)).toBeUndefined();
});
