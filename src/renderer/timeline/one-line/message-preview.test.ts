/*
 * Checks that a preview drops markup, cuts cleanly and falls back to file names or the error.
 */
import { expect, test } from "vitest";
import { messagePreview } from "./message-preview";

const file = { id: "1", filename: "图.png", mediaType: "image/png", localPath: "1", size: 1 };

// The emoji takes two code units, 201 in all; the cut at 200 halves it, and the half is dropped.
test.each([
  [
    "marks go, words stay",
    { content: "## 结论\n\n- **先**看 [文档](http://a.b)\n```ts\na * b\n```" },
    "结论 先看 文档 a * b",
  ],
  ["no half character at the cut", { content: `${"字".repeat(199)}😀` }, "字".repeat(199)],
  ["files stand for missing words", { content: "", attachments: [file] }, "图.png"],
  ["so does a failure", { content: " ", error: "密钥无效" }, "密钥无效"],
])("%s", (_, message, expected) => {
  expect(messagePreview({ role: "assistant", ...message })).toBe(expected);
});
