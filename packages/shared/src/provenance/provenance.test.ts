/*
 * Holds normalizeMessageProvenance to what it keeps, drops and refuses by laying small changes
 * over one valid record; resolveMessageAuthorForDisplay is checked on the refused values alone.
 */
import { expect, it } from "vitest";
import { normalizeMessageProvenance, resolveMessageAuthorForDisplay } from ".";

const valid = { schemaVersion: 1, messageId: "m", author: { type: "agent", id: "s" }, runId: "r" };

it.each<[string, object, object]>([
  ["the least", {}, {}],
  ["an agent without an id", { author: { type: "agent" } }, { author: { type: "agent" } }],
  ["a source", { source: { type: "task", id: "t", more: 1 } }, { source: { type: "task", id: "t" } }],
  ["a task that is no text", { taskId: 42, triggerId: "t" }, { triggerId: "t" }],
  ["unknown fields", { more: 1, author: { type: "user", name: "x" } }, { author: { type: "user" } }],
])("takes %s", (_, change, expected) => {
  // Strict equality also fails on a key that is present but undefined, so a dropped taskId of 42
  // or an absent author id must leave no key behind.
  expect(normalizeMessageProvenance({ ...valid, ...change })).toStrictEqual({ ...valid, ...expected });
});

// A bad author id or source refuses the whole record, while a bad taskId above only loses that
// field.
it.each<[string, unknown]>([
  ["nothing", null],
  ["a later version", { ...valid, schemaVersion: 2 }],
  ["a version as text", { ...valid, schemaVersion: "1" }],
  ["no run", { ...valid, runId: "" }],
  ["an unknown author", { ...valid, author: { type: "robot" } }],
  ["an author's empty id", { ...valid, author: { type: "agent", id: "" } }],
  ["a source of null", { ...valid, source: null }],
  ["an unknown source", { ...valid, source: { type: "mail", id: "x" } }],
])("refuses %s", (_, value) => {
  expect(normalizeMessageProvenance(value)).toBeUndefined();
  expect(resolveMessageAuthorForDisplay(value)).toEqual({ type: "unknown" });
});
