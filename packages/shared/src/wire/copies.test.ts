/*
 * Sends values through `toCopy` and `fromCopy` together and compares the result with what went in,
 * without looking at the marks between. What JSON would lose must come back, errors and class
 * instances come back reduced, and what cannot cross must throw.
 */
import { expect, test } from "vitest";
import { fromCopy, toCopy } from "./copies";

const shared = { same: true };
const circle: unknown[] = [];
// `toCopy` does not remember what it has visited: it refuses this list only once the depth passes
// 500.
circle.push(circle);

test.each<[string, unknown]>([
  ["plain records", { text: "会话", list: [1, 2.5, -3], deep: { yes: true, none: null } }],
  ["absent and null inside lists", [undefined, null, [undefined], undefined]],
  ["an absent member", { title: undefined, model: null }],
  ["nothing at all", undefined],
  ["numbers that JSON loses", [NaN, Infinity, -Infinity, -0, 0]],
  ["dates", { at: new Date(1_700_000_000_123), never: new Date(NaN) }],
  ["bytes", { small: new Uint8Array([0, 255]), none: new Uint8Array(), buffer: new Uint8Array([7]).buffer }],
  ["a view of larger bytes", new Uint8Array([1, 2, 3, 4]).subarray(1, 3)],
  ["texts that look like our marks", ["\uffff", "\uffffabsent:", "a\uffff", "\uffffbytes:0", "\ud800"]],
  ["a record twice", [shared, shared]],
  [
    "members that JSON and objects treat in their own way",
    JSON.parse('{"toJSON":1,"__proto__":{"a":null},"0":"\uffff"}'),
  ],
])("%s: the copy is the same", (_, value) => {
  // Strict, because `toEqual` would accept a copy that had lost `title: undefined`.
  expect(fromCopy(toCopy(value))).toStrictEqual(value);
});

test("an error keeps its name, message and code wherever it stands", () => {
  const error = Object.assign(new RangeError("超出范围"), { code: "E_RANGE", detail: "stays here" });
  const [copy] = fromCopy(toCopy([error])) as [Error & { code?: string }];
  expect(copy).toBeInstanceOf(Error);
  expect(copy).toMatchObject({ name: "RangeError", message: "超出范围", code: "E_RANGE" });
  // Only name, message and a text or number as code cross.
  expect(copy).not.toHaveProperty("detail");
});

test("an object of a class arrives as its own members, whatever it thinks of JSON", () => {
  class Session {
    title = "会话";
    toJSON() {
      return "no";
    }
  }
  // `toJSON` sits on the prototype, so spreading the own members leaves it behind before JSON
  // could call it.
  expect(fromCopy(toCopy({ session: new Session() }))).toEqual({ session: { title: "会话" } });
});

test.each<[string, unknown]>([
  ["a function", { run: () => 0 }],
  ["a map", [new Map()]],
  ["other typed arrays", new Float32Array(1)],
  ["a circle", circle],
])("%s: refused instead of changed", (_, value) => {
  expect(() => toCopy(value)).toThrow("无法传送");
});

test("what the sender changes later does not reach the copy", () => {
  const value = { list: [undefined, 1] };
  const copy = toCopy(value);
  value.list[1] = 2;
  expect(fromCopy(copy)).toEqual({ list: [undefined, 1] });
  // Marking `undefined` builds a new list, so no mark shows up in the sender's own.
  expect(value).toStrictEqual({ list: [undefined, 2] });
});
