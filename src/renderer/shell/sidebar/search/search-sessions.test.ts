/*
 * Runs the title search over a small chat list and a small agent list, then hands its results to
 * the content search, which leaves out sessions that are already found.
 */
import { expect, test } from "vitest";
import { contentResults, searchTitles } from "./search-sessions";

const titles = [
  { id: "a", title: "周报 Draft", createdAt: 0, updatedAt: 1 },
  { id: "b", title: "draft 草稿", createdAt: 0, updatedAt: 2, archived: true },
  { id: "c", title: "别的", createdAt: 0, updatedAt: 3 },
];

test("titles in any letter case, the newest first; their conversations are not found again by content", () => {
  const found = searchTitles(
    {
      chat: titles,
      agent: [
        { id: "d", title: "draft", createdAt: 0, updatedAt: 0 },
        { id: "e", title: "draft", createdAt: 0, updatedAt: 0, draft: true },
      ],
    },
    "DRAFT",
  );
  // The order follows updatedAt: 2, 1, 0. Session e has the word too but is a draft, and c lacks
  // it.
  expect(found.map(({ id, archived }) => [id, archived])).toEqual([
    ["b", true],
    ["a", false],
    ["d", false],
  ]);
  const hit = (id: string) => ({
    type: "chat" as const,
    id,
    title: "别的",
    archived: false,
    snippet: { text: "a draft", start: 2, length: 5 },
  });
  // Two hits in c both stay, since hits in one session are not merged.
  expect(contentResults([hit("a"), hit("c"), hit("c")], found).map(({ id }) => id)).toEqual(["c", "c"]);
});
