/*
 * Plays three windows one after another that share nothing but a fake disk, to show that a begun
 * answer is carried over and that a late read does not overwrite newer words.
 */
import { createStore } from "jotai";
import { expect, test, vi } from "vitest";

/**
 * Hoisted because the mock factory below is lifted above the imports and needs it.
 */
const disk = vi.hoisted(() => new Map<string, unknown>());
vi.mock("../../../lib/desktop-api", () => ({
  desktopAPI: {
    wantsEarlierDrafts: async () => false,
    readDraft: async (_: string, key: string) => disk.get(key) ?? null,
    writeDrafts: async (_: string, changes: [string, unknown][]) => changes.forEach((change) => disk.set(...change)),
    onDraftsReceived: () => () => {},
  },
}));

/** As a window that has just been opened, or loaded anew, shows the request. */
async function openPage() {
  // A fresh module has an empty map of answers, so what was begun can come back through the disk
  // alone.
  vi.resetModules();
  const { begunAnswerOf } = await import("./begun-answer");
  const store = createStore();
  const answer = begunAnswerOf({ requestId: "r", sessionId: "s" }, { feedback: "" });
  // Subscribing mounts the atom, which starts the disk read.
  store.sub(answer, () => {});
  return { write: (feedback: string) => store.set(answer, { feedback }), read: () => store.get(answer).feedback };
}

test("a begun answer is there in the next window, and is not taken from who is quicker than the disk", async () => {
  const first = await openPage();
  first.write("先改第二步");
  const second = await openPage();
  await vi.waitFor(() => expect(second.read()).toBe("先改第二步"));
  const third = await openPage();
  third.write("都好");
  // Gives the third window's read time to come back, so that a wrong takeover would show.
  await new Promise((resolve) => setTimeout(resolve, 20));
  expect([third.read(), disk.get("r")]).toEqual([
    "都好",
    { sessionId: "s", answer: { feedback: "都好" }, words: "都好" },
  ]);
});
