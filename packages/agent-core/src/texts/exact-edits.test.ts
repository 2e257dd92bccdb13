/*
 * Pins what `applyEdits` replaces and what it refuses, on a contract with curly quotes, full-width
 * signs and CRLF breaks.
 */
import { expect, it } from "vitest";
import { applyEdits } from "./exact-edits";

const contract = "一、“甲方”应于①：每月——付款。\r\n二、甲方（买方）\r\n";

it.each([
  ["only the quotation", contract, "每月", "每季", contract.replace("每月", "每季")],
  ["one of two that look alike", '"甲" “甲”', "“甲”", "乙", '"甲" 乙'],
  ["with the file's line breaks", contract, "付款。\n二、", "付款。\n\n二、", contract.replace("\r\n", "\r\n\r\n")],
  ["without reading signs into the new text", "a.b", ".", "$&", "a$&b"],
])("replaces %s", (_, text, oldText, newText, result) => {
  expect(applyEdits(text, [{ oldText, newText }])).toBe(result);
});

// Signs that look alike help only the message: the straight-quoted 甲方 is located by `plain`, yet
// the edit is still refused.
it.each([
  ["like the text, and says what stands there", '"甲方"应于1:每月', /原样引用后再试：\n“甲方”应于①：每月$/],
  ["missing", "丙方", /请重新读取/],
  ["there twice", "甲方", /出现了 2 次/],
])("refuses a quotation that is only %s", (_, oldText, message) => {
  expect(() => applyEdits(contract, [{ oldText, newText: "" }])).toThrow(message);
});
