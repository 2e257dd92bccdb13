/*
 * Pins the shown name and the grammar that a fence's word gives, including a word that plain
 * objects inherit.
 */
import { expect, test } from "vitest";
import { grammarOf, languageDisplayName } from "./languages";

test.each([
  ["", "Code", null],
  ["TS", "TypeScript", "typescript"],
  ["VUE", "Vue", "vue"],
  ["plaintext", "Text", null],
  ["constructor", "Constructor", "constructor"],
])("a fence with %j", (word, name, grammar) => {
  expect([languageDisplayName(word), grammarOf(word)]).toEqual([name, grammar]);
});
