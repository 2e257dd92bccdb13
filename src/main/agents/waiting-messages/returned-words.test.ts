/*
 * Checks the return of unsent words against drafts that live in memory. Each test fills the kinds
 * it needs through `keep`, sets off a recovery or the end of a request, and then reads what the
 * kinds still hold. The change tuples go into the maps as they are, so a test states its drafts in
 * the form in which the tested code reads them.
 */
import type { DraftChange, DraftKind } from "@riziro/shared/messages";
import { afterEach, expect, test, vi } from "vitest";
import { createReturnedWords } from "./returned-words";

afterEach(() => void vi.useRealTimers());

const file = { id: "f", filename: "合同.pdf", mediaType: "application/pdf", localPath: "held:s/f", size: 1 };
const sent = (id: string, text: string, attachments = [] as (typeof file)[]): DraftChange => [
  id,
  { sessionId: "s", message: { id, text, attachments } },
];
const begun = (words: string): DraftChange => ["r", { sessionId: "s", answer: {}, words }];

function keep(kept: Partial<Record<DraftKind, DraftChange[]>>, stored: string[] = []) {
  const places = new Map(Object.entries(kept).map(([kind, changes]) => [kind, new Map(changes)]));
  // A kind that the test has not filled gets an empty map at the first access and keeps it, so
  // `left` sees what was written there.
  const draftsOf = (kind: DraftKind) => {
    if (!places.has(kind)) places.set(kind, new Map());
    return places.get(kind)!;
  };
  const returned = createReturnedWords({
    drafts: {
      readAll: async (kind) => [...draftsOf(kind)],
      read: async (kind, key) => draftsOf(kind).get(key) ?? null,
      write: async (kind, changes) =>
        changes.forEach(([key, value]) =>
          value === null ? draftsOf(kind).delete(key) : draftsOf(kind).set(key, value),
        ),
    },
    isStored: async (_, id) => stored.includes(id),
    changed: () => {},
  });
  return { returned, left: (kind: DraftKind) => [...draftsOf(kind).values()] };
}

test("after a sudden end what no agent has got is in the draft, before what was written since, and nothing twice", async () => {
  const { returned, left } = keep(
    {
      "sent-messages": [sent("1", "整理合同", [file]), sent("2", "已经在对话里"), sent("3", "还在输入框里")],
      "begun-answers": [begun("深绿色"), ["older", { feedback: "没有会话" }]],
      agent: [["s", "还在输入框里的草稿"]],
    },
    ["2"],
  );
  // Message 1 goes back with its file, 2 is stored already, and the text of 3 is part of the
  // draft. Answers are returned after messages and go in front, so 深绿色 comes first.
  await returned.recover();
  expect(left("agent")).toEqual(["深绿色\n\n整理合同\n\n还在输入框里的草稿"]);
  expect(left("attachments")).toEqual([[{ key: file.localPath, filename: file.filename, attachment: file }]]);
  expect([left("sent-messages"), left("begun-answers")]).toEqual([[], []]);
});

test("a begun answer whose request ends without it goes to the draft, and one that was given does not", async () => {
  vi.useFakeTimers();
  const { returned, left } = keep({ "begun-answers": [begun("先改第二步")] });
  returned.endRequest("r");
  // Nothing is kept under this id, so its timer has to end without touching a draft.
  returned.endRequest("given");
  expect(left("agent")).toEqual([]);
  await vi.runAllTimersAsync();
  expect([left("agent"), left("begun-answers")]).toEqual([["先改第二步"], []]);
});
