/*
 * Checks how names become mentions, when the bot counts as called, and when a group counts as a
 * talk between two. A made-up platform stands behind `createGroups`, so each case sets only the
 * members and the count that it is about.
 */
import { expect, test, vi } from "vitest";
import { createGroups, isOneToOneGroup } from "./groups";

/**
 * The group is loaded before it is returned, because `withMentions` looks only at groups that are
 * already cached.
 */
async function groupOf(people: Record<string, string>, user_count?: string) {
  const items = Object.entries(people).map(([member_id, name]) => ({ member_id, name }));
  const ask = vi.fn(async (path: string) => {
    if (path.endsWith("/bot/v3/info/")) return { bot: { open_id: "ou_bot" } };
    return { data: path.endsWith("/members") ? { items } : { name: "群", user_count } };
  });
  const groups = createGroups({ ask });
  return { ask, groups, group: await groups.find("oc_1") };
}

// The longer name must win over the shorter one inside it, and Latin letters right after a name
// make it another word.
test.each([
  ["@张三丰 你好", "<at id=ou_2>张三丰</at> 你好"],
  ["@张三，@张三abc @李四", "<at id=ou_1>张三</at>，@张三abc @李四"],
])("%s mentions whom it names", async (text, expected) => {
  const { groups } = await groupOf({ ou_1: "张三", ou_2: "张三丰" });
  expect(groups.withMentions(text, "oc_1")).toBe(expected);
});

test("the bot is called by its own name, and not with everybody", async () => {
  const { groups, ask } = await groupOf({});
  // Loading the group has already asked the platform, so those calls are forgotten before
  // counting.
  ask.mockClear();
  expect(await groups.isBotMentioned([{ key: "", name: "所有人", openId: "all" }])).toBe(false);
  expect(ask).not.toHaveBeenCalled();
  expect(await groups.isBotMentioned([{ key: "", name: "Bot", openId: "ou_bot" }])).toBe(true);
});

// A stated count outweighs the member list, and another owner outweighs both.
test.each([
  [{ ou_1: "甲", ou_bot: "Bot" }, undefined, undefined, true],
  [{ ou_1: "甲", ou_2: "乙" }, undefined, undefined, false],
  [{ ou_1: "甲" }, "2", undefined, false],
  [{ ou_1: "甲" }, "1", "ou_9", false],
])("with %j, %s people and the owner %s, who writes is alone: %s", async (people, count, ownerId, isAlone) => {
  const { group } = await groupOf(people, count);
  expect(isOneToOneGroup(group, { senderId: "ou_1", ownerId, botOpenId: "ou_bot" })).toBe(isAlone);
});
