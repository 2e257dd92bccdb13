/*
 * Checks the rules around visualization frames: which messages are taken, which states may be
 * kept, which candidates run, where formulas are drawn and when a page counts as having its own
 * colours. Most are tables with one case in each row, often a pair on either side of a limit.
 */
import { bringsOwnColours, renderVisualizationFormulas } from "@riziro/shared/visualization-pages";
import { expect, test } from "vitest";
import { isValidFrameMessage } from "./frame-messages";
import { chooseActiveVisualizations, type VisualizationCandidate } from "./live-frames";
import { validateVisualizationState } from "./view-state";

/**
 * Spread before the message, so that a row can replace a part of it, as the one with token: 1
 * does.
 */
const identity = { token: "t", generation: "g", revision: "r" };
// "constructor" is a name that plain objects inherit, so a bare lookup by type in a table would
// find something for it.
test.each([
  [true, { type: "ready" }],
  [true, { type: "resize", height: 1_000_000 }],
  [false, { type: "resize", height: 0 }],
  [false, { type: "resize", height: "10" }],
  [false, { type: "resize", height: 1_000_001 }],
  [false, { type: "state", state: [] }],
  [false, { type: "selection", objectId: "" }],
  [false, { type: "interaction", kind: "scroll" }],
  [true, { type: "theme", theme: { "--border": "#fff" } }],
  [false, { type: "theme", theme: { "--border": "#fff;color:red" } }],
  [false, { type: "theme", theme: { "--other": "#fff" } }],
  [false, { type: "constructor" }],
  [false, { type: "ready", ballast: "a".repeat(21_000) }],
  [false, { type: "ready", token: 1 }],
])("is taken: %s %j", (isTaken, message) => expect(isValidFrameMessage({ ...identity, ...message })).toBe(isTaken));

// JSON.stringify alone would let three of these through changed: the date as a string, NaN as
// null, and undefined left out. The last row is one byte over: 5459 characters of three bytes are
// 16377, and {"a":""} adds 8, which makes 16385.
test.each<[string, unknown]>([
  ["must be an object", []],
  ["is not JSON serializable", { at: new Date() }],
  ["is not JSON serializable", { count: NaN }],
  ["is not JSON serializable", { gone: undefined }],
  ["exceeds 16384 bytes", { a: "甲".repeat(5459) }],
])("a state %s", (refusal, state) => expect(() => validateVisualizationState(state)).toThrow(refusal));

test("a state of exactly the most bytes passes, as a copy", () => {
  // The 8 bytes are {"a":""} around the text.
  const state = { a: "a".repeat(16_384 - 8) };
  expect(validateVisualizationState(state)).toEqual(state);
});

const candidate = (id: string, fields: Partial<VisualizationCandidate> = {}) => ({
  id,
  distance: 0,
  live: false,
  focused: false,
  ...fields,
});
// With no limit given, four of five equals run, and the tie goes by id. A live one at 100 keeps
// its place against a nearer one, but at 900 loses it; focus wins even at 9000.
test.each<[string, VisualizationCandidate[], number?]>([
  ["", [candidate("a")], 0],
  ["abcd", ["e", "d", "c", "b", "a"].map((id) => candidate(id))],
  ["b", [candidate("a"), candidate("b", { distance: 100, live: true })], 1],
  ["a", [candidate("a"), candidate("b", { distance: 900, live: true })], 1],
  ["b", [candidate("a"), candidate("b", { distance: 9000, focused: true })], 1],
  ["ab", [candidate("a", { distance: 9000 }), candidate("b")]],
])("%s run", (chosen, candidates, limit) =>
  expect([...chooseActiveVisualizations(candidates, limit)].sort().join("")).toBe(chosen),
);

test("formulas are drawn in text, and neither in scripts nor in code", () => {
  // String.raw keeps the backslashes, without which these would be no formula marks at all.
  const script = String.raw`<script>const a = "\(b\)";</script><code>\(c\)</code>`;
  const drawn = renderVisualizationFormulas(String.raw`<p title="\(no\)">\(a &lt; b\) 和 \[x^2\]</p>${script}`);
  expect(drawn.match(/<math/g)).toHaveLength(2);
  expect(drawn).toContain(script);
  expect(drawn).toContain(String.raw`title="\(no\)"`);
});

// A fallback inside var() is not a colour of its own, but setting --background is.
test.each([
  [false, "<b>plain</b>"],
  [false, "<style>p{color:var(--foreground, #171717)}</style>"],
  [true, "<style>.card{background:#fff}</style>"],
  [true, "<style>:root{--background:#0f172a}p{color:var(--background)}</style>"],
])("brings colours of its own: %s %s", (expected, html) => expect(bringsOwnColours(html)).toBe(expected));
