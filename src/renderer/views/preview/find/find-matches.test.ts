// @vitest-environment jsdom
import { beforeEach, expect, test } from "vitest";
import { clearFindMatches, highlightFindMatches, setActiveFindMatch } from "./find-matches";

const plain = { caseSensitive: false, wholeWord: false, regex: false };
/**
 * Gives the texts of the marks, in the order they were returned.
 */
const found = (query: string, options = {}) =>
  highlightFindMatches(document.body, query, { ...plain, ...options }).map(({ textContent }) => textContent);

beforeEach(() => (document.body.innerHTML = "<p>a.b axb 小猫咪 cat concatenate Cat</p>"));

// Whole words leave out "concatenate", but "猫" is found within "小猫咪" because no word boundary is
// asked for beside Chinese. "x*" also matches nothing at many places, and only the real "x" gets a
// mark. A lone "(" is no valid expression and finds nothing.
test.each([
  ["a.b", {}, ["a.b"]],
  ["a.b", { regex: true }, ["a.b", "axb"]],
  ["cat", { wholeWord: true }, ["cat", "Cat"]],
  ["猫", { wholeWord: true }, ["猫"]],
  ["cat", { caseSensitive: true }, ["cat", "cat"]],
  ["猫", {}, ["猫"]],
  ["x*", { regex: true }, ["x"]],
  ["(", { regex: true }, []],
  ["", {}, []],
])("%s with %j", (query, options, matches) => {
  expect(found(query, options)).toEqual(matches);
});

test("controls, editors and line numbers are no content; shadow trees are", () => {
  document.body.innerHTML = `
    <button>word</button><textarea>word</textarea><div contenteditable="true">word</div>
    <div data-riziro-find-ignore><b>word</b></div><div id="host"></div><p>last word</p>`;
  const shadow = document.querySelector("#host")!.attachShadow({ mode: "open" });
  shadow.innerHTML = '<div data-column-number>word</div><div data-line="1">a word</div>';
  const marks = highlightFindMatches(document.body, "word", plain);
  // The outer tree is searched before the shadow trees, so "last word" comes first although it
  // stands below the host.
  expect(marks.map(({ parentElement }) => parentElement!.textContent)).toEqual(["last word", "a word"]);
  expect(shadow.firstElementChild!.id).toBe("riziro-find-highlight-style");
});

test("a second search leaves no mark of the first, and the text is whole again at the end", () => {
  // setActiveFindMatch scrolls to the mark, which jsdom does not implement.
  Element.prototype.scrollIntoView = () => {};
  const before = document.body.innerHTML;
  found("cat");
  setActiveFindMatch(highlightFindMatches(document.body, "ca", plain), 1);
  // "ca" is in "cat", "concatenate" and "Cat". The selector counts a nested mark once as well.
  expect(document.querySelectorAll("mark mark, mark")).toHaveLength(3);
  // Indexes count from 0, so this is the mark in "concatenate".
  expect(document.querySelector("[data-riziro-find-active]")?.getAttribute("data-riziro-find-index")).toBe("1");
  clearFindMatches(document.body);
  expect(document.body.innerHTML).toBe(before);
  // One text node again: innerHTML looks the same for a text that is still in pieces.
  expect(document.querySelector("p")!.childNodes).toHaveLength(1);
});
