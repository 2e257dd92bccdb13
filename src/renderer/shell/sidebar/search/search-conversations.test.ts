/*
 * Checks the pure search functions: order and letter case of title matches, the dropping of
 * content hits already found by title, and the cutting of text at matches.
 */
import { expect, test } from "vitest";
import { contentResults, searchTitles, splitAtMatches } from "./search-conversations";

/**
 * "c" is the newest but lacks the word, so it must come from content alone.
 */
const titles = [
  { id: "a", title: "周报 Draft", createdAt: 0, updatedAt: 1 },
  { id: "b", title: "draft 草稿", createdAt: 0, updatedAt: 2, archived: true },
  { id: "c", title: "别的", createdAt: 0, updatedAt: 3 },
];

test("titles in any letter case, the newest first; their conversations are not found again by content", () => {
  const found = searchTitles(titles, "DRAFT");
  expect(found.map(({ id, archived }) => [id, archived])).toEqual([
    ["b", true],
    ["a", false],
  ]);
  const hit = (conversationId: string) => ({
    conversationId,
    conversationTitle: "别的",
    messageId: "m",
    role: "user" as const,
    snippet: "a draft",
    matchStart: 2,
    matchLength: 5,
    archived: false,
    version: { source: "current" as const },
  });
  expect(contentResults([hit("a"), hit("c"), hit("c")], found).map(({ id }) => id)).toEqual(["c", "c"]);
});

// Pieces at odd places are the matches. "İstanbul" grows from 8 to 9 units in lower case, so it
// stays whole.
test.each([
  ["周报和周报表", "周报", ["", "周报", "和", "周报", "表"]],
  ["Draft", "draft", ["", "Draft", ""]],
  ["没有", "周报", ["没有"]],
  ["İstanbul", "stan", ["İstanbul"]],
])("%s is split at %s", (text, query, pieces) => {
  expect(splitAtMatches(text, query)).toEqual(pieces);
});
