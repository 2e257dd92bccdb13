/*
 * Pins how blocks are taken out of a message, and what becomes of broken ones.
 */
import { expect, test } from "vitest";
import { parseQuotedFileBlocks } from ".";

test("quotes leave the message, those of files first", () => {
  const message = [
    '<quoted_context ref="1" source="elsewhere" message_id="m1" role="assistant">\n先前的话\n</quoted_context>\n',
    '<quoted_file ref="2" path="C:\\a &amp;quot; &quot;b&quot;.md" start_line="3" end_line="x">\n\n  甲\n</quoted_file>\n',
    "请解释",
  ].join("\n");
  // Unescaping runs once, so "&amp;quot;" ends as "&quot;" and not as a quotation mark. An end
  // line of "x" is dropped, an unknown source counts as history, and one line break goes at each
  // end.
  const { quotes, text } = parseQuotedFileBlocks(message);
  expect(text).toBe("请解释");
  expect(quotes).toMatchObject([
    { sourceType: "file", filename: 'a &quot; "b".md', ref: 2, startLine: 3, endLine: undefined, text: "\n  甲" },
    { sourceType: "agent-history", label: "Agent 历史", messageId: "m1", messageRole: "assistant", text: "先前的话" },
  ]);
});

test.each([
  ["a file without a path goes unseen", "<quoted_file>\n甲\n</quoted_file>\n\n乙", "乙"],
  ["an open block is text", '<quoted_file path="a">甲', '<quoted_file path="a">甲'],
])("%s", (_, message, text) => expect(parseQuotedFileBlocks(message)).toEqual({ quotes: [], text }));
