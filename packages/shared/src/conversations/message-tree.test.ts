/*
 * Checks how branches, paths, subtrees and snapshots are read from messages that know only their
 * parent. Trees are written as short strings of links, and results are compared as strings of ids,
 * so each case fits on one line. Many cases have lost parents or rings, which must neither throw
 * nor run forever.
 */
import { expect, test } from "vitest";
import { activeBranchIn, branchTo, pathFault, subtreeOf, treeSnapshot } from "./message-tree";

/** "ab": the message b hangs under a. "-a": a is a root. */
function tree(links: string) {
  return new Map(
    links.split(" ").map(([parentId, id = ""], time) => {
      // Each message is older than the one listed before it, so the order of storing and the order
      // of time differ.
      const message = { id, parentId: parentId === "-" ? null : (parentId ?? ""), createdAt: 100 - time };
      return [id, { ...message, role: "user" as const, preview: `${id}…` }];
    }),
  );
}

const ids = (messages: Iterable<{ id: string }>) => Array.from(messages, ({ id }) => id).join("");

// a ─ b ─ c ─ d      x
//     └── e ─ f
const conversation = tree("-a ab bc cd -x be ef");

test.each([
  ["f", Infinity, "abef"],
  ["f", 2, "ef"],
  ["a", 5, "a"],
  ["z", 5, ""],
])("the branch to %s, at most %s messages: %s", (id, count, branch) => {
  // The count is taken from the end of the branch: 2 keeps e and f. An unknown id gives an empty
  // branch.
  expect(ids(branchTo(conversation, id, count))).toBe(branch);
});

test.each([
  ["the first answers", "-a ab bc cd -x be ef", "abcd"],
  ["a child that was stored before its parent", "ab -a", "ab"],
  ["the first message is lost", "ab bc", "bc"],
  ["nothing but a ring", "ba ab", ""],
])("as long as no branch was chosen: %s", (_, links, branch) => {
  expect(ids(activeBranchIn(tree(links), {}))).toBe(branch);
});

test.each([
  ["e", "abe"],
  ["its lost last message: the newest that is left", "abef"],
])("the active branch ends with %s", (tail, branch) => {
  // In the second row the description itself serves as `tail`, an id that no message has.
  expect(ids(activeBranchIn(conversation, { activeBranch: { tail, length: 3 } }))).toBe(branch);
});

test("messages that hang in a ring end somewhere", () => {
  // From b the way leads up to a and c, and ends where b would come again.
  expect(ids(branchTo(tree("ca ab bc"), "b"))).toBe("cab");
});

test.each([
  ["abef", "abef", undefined],
  ["ab", "ab", undefined],
  ["abz", "ab", "activePath 包含不存在的消息 id=z"],
  ["zab", "abcd", "activePath 包含不存在的消息 id=z"],
  ["abf", "ab", "activePath 链不连续：b → f"],
  ["be", "be", "activePath 必须从 parentId=null 的根消息开始，但 b 的 parentId=a"],
  ["", "abcd", "activePath 不能为空"],
])("of the path %s the part %s holds; fault: %s", (path, part, fault) => {
  // The two functions differ on purpose: `activeBranchIn` still gives a usable branch where
  // `pathFault` names what is wrong. f hangs under e, so of "abf" only "ab" holds.
  expect(ids(activeBranchIn(conversation, { activePath: [...path] }))).toBe(part);
  expect(pathFault(conversation, [...path])).toBe(fault);
});

test("what hung under a lost message can still be chosen", () => {
  // The parent of c is not in the tree, so a path may begin with c although its `parentId` is not
  // null.
  expect(pathFault(tree("-a bc cd"), ["c", "d"])).toBeUndefined();
});

test.each([
  ["b", "bcedf"],
  ["e", "ef"],
  ["x", "x"],
])("with %s go %s", (id, subtree) => {
  // The order goes level by level: b, then c and e, then d and f.
  expect([...subtreeOf(conversation, id)].join("")).toBe(subtree);
});

test("a snapshot has the oldest child first, and a message without its parent is neither root nor child", () => {
  // e is listed after c and so is older, which puts it first among the children of b.
  const { nodes, rootIds, activePath } = treeSnapshot(tree("-a ab bc be zy -x"), ["a"]);
  expect(nodes["b"]).toEqual({
    id: "b",
    parentId: "a",
    role: "user",
    createdAt: 99,
    preview: "b…",
    childIds: ["e", "c"],
  });
  expect(nodes["y"]).toMatchObject({ parentId: "z", childIds: [] });
  expect({ rootIds, activePath }).toEqual({ rootIds: ["a", "x"], activePath: ["a"] });
});
