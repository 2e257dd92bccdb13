/*
 * Checks the cutting of text around matches: pieces at odd indexes are matches, case is ignored,
 * words match in any order, and one missing word leaves the text whole.
 */
import { expect, test } from "vitest";
import { splitAtMatches } from "./split-at-matches";

test.each([
  ["周报和周报表", "周报", ["", "周报", "和", "周报", "表"]],
  ["Draft", "draft", ["", "Draft", ""]],
  ["没有", "周报", ["没有"]],
  ["İstanbul", "stan", ["İ", "stan", "bul"]],
  ["付款期限改为六十日", "六十日 付款", ["", "付款", "期限改为", "六十日", ""]],
  ["付款期限", "六十日 付款", ["付款期限"]],
  // While the second word is being typed.
  ["付款期限", "付款 ", ["", "付款", "期限"]],
])("%s is split at %s", (text, query, pieces) => {
  expect(splitAtMatches(text, query)).toEqual(pieces);
});
