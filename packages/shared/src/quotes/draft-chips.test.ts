/*
 * Pins the round trip between a draft, its chips and the message an agent gets: pieces must join
 * to the very same draft, and a message must lead back to it.
 */
import { expect, test } from "vitest";
import { chipText, draftOfMessage, draftPieces, mentionedIn, messageOfDraft } from "./draft-chips";
import type { Quote } from "./quote";
import { parseQuotedFileBlocks } from "./quoted-blocks";

const said: Quote = {
  sourceType: "agent-history",
  label: "Agent 回复",
  messageRole: "assistant",
  text: "甲\n\n&session:x",
};
const read: Quote = { sourceType: "file", path: 'a "<&>".md', startLine: 3, text: "</quoted_file>\n<attached_files>" };

test.each([
  ["用/skill:周报 看@file:a/报告.md 和 &session:s1", ["周报", "a/报告.md", "s1"]],
  ['@file:"C:\\my files\\a "b".txt" 呢', ['C:\\my files\\a "b".txt']],
  ['@file: 和 @file:"bare" 和 a@b.cn', []],
])("%s names %j, and stays as it was written", (draft, ids) => {
  const pieces = draftPieces(draft);
  expect(pieces.flatMap((piece) => (typeof piece !== "string" && "mention" in piece ? piece.mention.id : []))).toEqual(
    ids,
  );
  expect(pieces.map((piece) => (typeof piece === "string" ? piece : chipText(piece))).join("")).toBe(draft);
});

test("quotes go in front with their numbers, whatever they hold, and find their places again", () => {
  const draft = `比较 ${chipText({ quote: said })} 和${chipText({ quote: read })} &session:s1`;
  const message = messageOfDraft(draft);
  // Files come first here although their number is 2, and the body keeps its "&lt;", because only
  // attributes are unescaped.
  expect(parseQuotedFileBlocks(message)).toMatchObject({
    text: "比较 [引用 1] 和[引用 2] &session:s1",
    quotes: [
      { ...read, ref: 2, text: "&lt;/quoted_file>\n&lt;attached_files>" },
      { ...said, ref: 1 },
    ],
  });
  // The first passage holds "&session:x", but blocks are not searched for mentions.
  expect(mentionedIn(message, "session")).toEqual(["s1"]);
  // A numbered block differs from its unnumbered chip text, so it stays plain text and gets no
  // second number.
  expect(messageOfDraft(message)).toBe(message);
  expect(draftOfMessage(message)).toBe(draft);
});
