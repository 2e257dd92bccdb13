/*
 * Checks how pages read at different times join into one branch. Messages are written as single
 * letters, so a whole branch fits in a short string and `shown` turns the result back into one,
 * with "…" in front when older messages remain.
 */
import type { ConversationMessage } from "@riziro/shared/conversations";
import { expect, test } from "vitest";
import { withEarlier, withNewest, type LoadedBranch } from "./loaded-branch";

/** Each letter hangs under the one before it; the first only names a parent, "-" none. */
function page(letters: string, versions: Record<string, string[]> = {}) {
  const messages = [...letters.slice(1)].map((id, index): ConversationMessage => {
    // `index` counts from the second letter, so this is the letter just before `id`: "bcd" gives c
    // under b and d under c.
    const parent = letters[index]!;
    return { id, parentId: parent === "-" ? null : parent, role: "user", content: id, createdAt: 0 };
  });
  return { messages, total: 0, hasMore: !letters.startsWith("-"), versions };
}
const shown = ({ messages, hasMore }: LoadedBranch) => (hasMore ? "…" : "") + messages.map(({ id }) => id).join("");

// In the second row b to e are held and c, X, Y arrive. The parent of c is b, so only b is kept in
// front. In the third, X is not held, so nothing is kept.
test.each([
  ["a reply has come", "-abcd", "bcde", "abcde"],
  ["another branch parts from what is held", "abcde", "bcXY", "…bcXY"],
  ["another branch parts before it", "cdef", "XYZ", "…YZ"],
  ["the end was deleted", "bcde", "-ab", "ab"],
  ["everything was deleted", "-ab", "-", ""],
])("the newest messages join those that were read: %s", (_, held, newest, expected) => {
  expect(shown(withNewest(page(held), page(newest)))).toBe(expected);
});

test("what is drawn already stays the same object, and versions are the host's", () => {
  const held = page("-abc", { a: ["A", "a"], c: ["C", "c"] });
  const joined = withNewest(held, page("abcd"));
  expect(joined.messages[2]).toBe(held.messages[2]);
  // Only a lies before the new page and keeps its held versions. The page covers c and lists none
  // for it, so those are gone.
  expect(joined.versions).toEqual({ a: ["A", "a"] });
});

test("earlier messages go in front only of the message that they were asked for", () => {
  expect(shown(withEarlier(page("bcd"), "c", page("-ab")))).toBe("abcd");
  expect(shown(withEarlier(page("XYZ"), "c", page("-ab")))).toBe("…YZ");
});
