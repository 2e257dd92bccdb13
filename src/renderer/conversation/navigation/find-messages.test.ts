/*
 * Checks which messages a query finds, and how the text around a match is cut and split.
 */
import { expect, test } from "vitest";
import { findMessages, matchedPieces } from "./find-messages";

/**
 * The roles alternate, beginning with the user, so an empty query yields 0 and 2.
 */
const messages = ["C++ 和 c++", `${"长".repeat(300)}C++ 在后面`, "别的"].map((content, index) => ({
  id: `${index}`,
  role: index % 2 ? ("assistant" as const) : ("user" as const),
  content,
}));

test.each([
  ["", ["0", "2"]],
  ["c++", ["0", "1"]],
  [".", []],
])("%j finds %j", (query, ids) => {
  expect(findMessages(messages, query).map(({ id }) => id)).toEqual(ids);
});

test("every match is marked, and one far inside is brought to the front", () => {
  expect(matchedPieces(messages[0]!, "c++")).toEqual(["", "C++", " 和 ", "c++", ""]);
  expect(matchedPieces(messages[1]!, "c++")).toEqual([`…${"长".repeat(14)}`, "C++", " 在后面"]);
});
