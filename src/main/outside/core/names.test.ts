/*
 * Checks renaming in both directions: names that come from a Core get its id put in, and lose it
 * again on the way back, or are refused when they belong elsewhere. The cases share one remote
 * Core, the same Core as a local one, and one attachment. They also pin down what stays untouched,
 * such as tool input, file contents and written words that merely resemble a name.
 */
import { expect, test } from "vitest";
import { withOwnNames, withPageNames, type NamedCore } from "./names";

/**
 * The colon becomes %3A inside a name, so an id that holds one still fills a single part when the
 * name is split at its colons.
 */
const far: NamedCore = { owner: "remote-core", coreId: "a:b" };
const here: NamedCore = { ...far, owner: "local-core" };
const file = { mediaType: "image/png", localPath: "/x/a:1.png" };

// The third column says what the value itself is. Attachments need none: a localPath beside a
// mediaType is renamed even below messages, where other ids stay.
test.each([
  ["a session", { id: "s", parentSessionId: "p", title: "t" }, "session"],
  ["a list of conversations", [{ id: "c" }], "conversation"],
  ["an automation and its runs", { id: "a", runHistory: [{ sessionId: "s" }] }, "automation"],
  ["attachments, also among messages", { messages: [{ id: "m", attachments: [file] }] }, undefined],
] as const)("%s comes back under its own names", (_, value, answers) => {
  const named = withPageNames(value, far, answers);
  expect(named).not.toEqual(value);
  expect(JSON.stringify(named)).toContain(":a%3Ab:");
  expect(withOwnNames(named, far)).toEqual(value);
  expect(() => withOwnNames(named, { ...far, coreId: "c" })).toThrow(/不属于当前 Core|与当前目标不一致/);
});

test("what was said and done stays as it is", () => {
  const payload = { kind: "sdk_message", message: { content: [{ input: { sessionId: "s", id: "1" } }] } };
  expect(withPageNames(payload, far)).toEqual(payload);
  const event = { kind: "session_projection", session: { id: "s", sourceSessionId: "" } };
  // An empty id names no session, so it stays empty instead of becoming "core:a%3Ab:".
  expect(withPageNames(event, far)).toEqual({ ...event, session: { id: "core:a%3Ab:s", sourceSessionId: "" } });
});

test("a text leads to the sessions that it names", () => {
  const content = [{ text: "见 &session:s1" }, { text: '{"delegation":{"childSessionId":"s2"}}' }];
  const source = { type: "automation", id: "s4" };
  const provenance = { author: { type: "agent", id: "s5" }, source };
  const message = { message: { content }, _taskReturnReferences: [{ sessionId: "s3" }], _provenance: provenance };
  const named = JSON.stringify(withPageNames({ messages: [message] }, far));
  // Matches follow the order of keys, and author stands before source, hence 5 before 4.
  expect(named.match(/core:a%3Ab:s\d/g)).toEqual([1, 2, 3, 5, 4].map((number) => `core:a%3Ab:s${number}`));
  expect(withOwnNames("见 &session:core:a%3Ab:s1 吧", far)).toBe("见 &session:s1 吧");
});

test("what the Core on this machine has keeps its names: it is this desktop's own", () => {
  const value = { session: { id: "s" }, conversationId: "c", attachments: [file] };
  expect(withPageNames(value, here)).toEqual(value);
});

test("a file comes as it is, and goes back so", () => {
  const file = { content: '{"childSessionId":"s"} &session:s' };
  expect(withPageNames(file, far)).toEqual(file);
});

// In the first two a line break or a space follows the first colon, so the pattern for names
// fails. The third would match it, but userMessage holds text, where only mentions of sessions are
// renamed.
test.each([
  "core:\n  image: x\n  port: 1",
  "core: fix: 登录",
  { userMessage: "core:fix:login", toolInput: { sessionId: "s" } },
])("what people write is no name: %j", (text) => expect(withOwnNames([text], far)).toEqual([text]));

test("what is said in a session of this desktop goes to no Core elsewhere", () => {
  const [message, goal] = [[{ sessionId: "s", files: [] }], ["s", "发布"]];
  expect(() => withOwnNames(message, far)).toThrow("会话不属于当前 Core");
  expect(() => withOwnNames(goal, far, { isAboutSession: true })).toThrow("会话不属于当前 Core");
  expect(withOwnNames(message, here)).toEqual(message);
});
