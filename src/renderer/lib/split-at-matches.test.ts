import { expect, test } from "vitest";
import { splitAtMatches } from "./split-at-matches";

test.each([
  ["周报和周报表", "周报", ["", "周报", "和", "周报", "表"]],
  ["Draft", "draft", ["", "Draft", ""]],
  ["没有", "周报", ["没有"]],
  ["İstanbul", "stan", ["İstanbul"]],
])("%s is split at %s", (text, query, pieces) => {
  expect(splitAtMatches(text, query)).toEqual(pieces);
});
