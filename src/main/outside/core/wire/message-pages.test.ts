/*
 * Reads pages from a made-up log of 1000 messages and checks how they are joined, retried and
 * refused. The log answers as a Core would, and its revision may depend on how many requests came
 * before. It counts them through the shared `log` variable, so each test puts a new log there
 * before it reads; otherwise calls of an earlier test would count too.
 */
import { expect, test, vi } from "vitest";
import { readMessagePage } from "./message-pages";
import type { CoreCall } from "./calls";

/** A log of 1000 messages whose revision changes when it says so. */
function createLog(revisionOf: (request: number) => string = () => "a") {
  return vi.fn(async ({ query }: CoreCall) => {
    const { tail = 30, before = Infinity } = query as { tail?: number; before?: number };
    const endIndex = Math.min(before, 1000);
    const startIndex = Math.max(0, endIndex - tail);
    const messages = Array.from({ length: endIndex - startIndex }, (_, index) => ({ uuid: startIndex + index }));
    // The running call is counted already, so the first request is 1. One hex digit repeated 64
    // times has the form that the page check wants.
    const revision = revisionOf(log.mock.calls.length).repeat(64);
    return { messages, issues: [], revision, total: 1000, startIndex, endIndex, hasMore: startIndex > 0 };
  });
}
let log = createLog();

test("a long end is read in pages that are put together, and anew when the log has changed between them", async () => {
  log = createLog((request) => (request === 1 ? "b" : "a"));
  const page = await readMessagePage(log, "s", { tail: 500 });
  expect(page).toMatchObject({ startIndex: 500, endIndex: 1000, hasMore: true });
  expect(page.messages.map(({ uuid }) => uuid)).toEqual(Array.from({ length: 500 }, (_, index) => 500 + index));
  // The first try ends at its second page, whose revision is "a" after "b". The second try starts
  // from the end again and needs 200, 200 and 100 for the 500.
  expect(log.mock.calls.map(([{ query }]) => query!.tail)).toEqual([200, 200, 200, 200, 100]);
});

test("a log that never rests is told as such", async () => {
  // Odd requests get "a" and even ones "b", so the second page of each try contradicts its first,
  // until no try is left.
  log = createLog((request) => (request % 2 ? "a" : "b"));
  await expect(readMessagePage(log, "s", { tail: 500 })).rejects.toThrow("PAYLOAD_REVISION_CONFLICT");
});

test.each([{ tail: 3, turns: 1 }, { turns: 21 }, { tail: 0 }, { before: -1 }, { page: 1 }, []])(
  "%j asks for nothing",
  async (query) => {
    log = createLog();
    await expect(readMessagePage(log, "s", query)).rejects.toThrow("INVALID_PAYLOAD_REQUEST");
    expect(log).not.toHaveBeenCalled();
  },
);

// Without these changes the log would give messages 970 to 999 of 1000, which is a right page.
// Each case spoils one field of it. The single index 5 fails twice: there are thirty messages, and
// it lies before 970.
test.each([{ hasMore: false }, { endIndex: 999 }, { revision: "A".repeat(64) }, { messageIndexes: [5] }])(
  "a page with %j is not taken",
  async (wrong) => {
    const given = createLog();
    log = given;
    const ask = async (call: CoreCall) => ({ ...(await given(call)), ...wrong });
    await expect(readMessagePage(ask, "s", { turns: 2 })).rejects.toThrow("INVALID_PAYLOAD_PAGE");
  },
);
