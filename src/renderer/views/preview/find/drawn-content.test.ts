// @vitest-environment jsdom
import { beforeEach, expect, test } from "vitest";
import { drawnContent } from "./drawn-content";
import { finderIn } from "./view-text";

const plain = { caseSensitive: false, wholeWord: false, regex: false };
/**
 * Takes a root because a query on the document does not enter shadow trees.
 */
const marks = (root: ParentNode = document) => [...root.querySelectorAll<HTMLElement>("mark")];
const written = (elements: readonly HTMLElement[]) => elements.map(({ textContent }) => textContent);
// jsdom does not implement scrolling, so a stub stands in for it.
Element.prototype.scrollIntoView = () => {};

beforeEach(() => (document.body.innerHTML = "<p>其中<b>重要</b>条款，重要条款</p><p>重要</p><p>条款</p>"));

test("a word that is partly bold is one, and nothing is found over the end of a paragraph", async () => {
  const finder = finderIn(drawnContent(document.body));
  const before = document.body.innerHTML;
  // The first match runs from the bold text into the plain one and needs two marks; the second
  // needs one. "重要" and "条款" in the last two paragraphs do not join into a third.
  expect(await finder.find("重要条款", plain)).toBe(2);
  expect(written(marks())).toEqual(["重要", "条款", "重要条款"]);
  expect(await finder.step("next")).toBe(0);
  // Both pieces of the match become active together.
  expect(written([...document.querySelectorAll<HTMLElement>("[data-riziro-find-active]")])).toEqual(["重要", "条款"]);
  // Going back from the first match wraps round to the last, index 1.
  expect(await finder.step("previous")).toBe(1);

  expect(await finder.find("条", plain)).toBe(3);
  // The marks of the former search must be gone first, or new ones would be nested in them.
  expect(document.querySelectorAll("mark mark")).toHaveLength(0);
  finder.clear();
  expect(document.body.innerHTML).toBe(before);
  // Text, bold, text: split text nodes would not show in innerHTML, so they are counted.
  expect(document.querySelector("p")!.childNodes).toHaveLength(3);
});

test("an end of a line that only the source of a page has is none", async () => {
  document.body.innerHTML = "<p>代表签<br>\n字之日</p><p>代表\n\n签字</p><pre>代表\n\n签字</pre>";
  const finder = finderIn(drawnContent(document.body));
  // Found over the `<br>` as well, despite the line end in the source after it.
  expect(await finder.find("签字", plain)).toBe(3);
  // The second paragraph counts, as its line ends are drawn as a blank at most; in `<pre>` they
  // are real and part the words.
  expect(await finder.find("代表签", plain)).toBe(2);
});

test("controls, editors and line numbers are no content; shadow trees are", async () => {
  document.body.innerHTML = `
    <button>word</button><textarea>word</textarea><div contenteditable="true">word</div>
    <div data-riziro-find-ignore><b>word</b></div><div id="host"></div><p>last word</p>`;
  const shadow = document.querySelector("#host")!.attachShadow({ mode: "open" });
  shadow.innerHTML = '<div data-column-number>word</div><div data-line="1">a word</div>';
  // Only the line in the shadow tree and the last paragraph are left.
  expect(await finderIn(drawnContent(document.body)).find("word", plain)).toBe(2);
  expect(marks(shadow)[0]!.parentElement!.textContent).toBe("a word");
  // Styles of the page do not reach into a shadow tree, so it gets its own.
  expect(shadow.firstElementChild!.id).toBe("riziro-find-highlight-style");
});

test("while a view still reads its file, nobody says that there is nothing", async () => {
  document.body.innerHTML = '<div aria-busy="true"></div>';
  // Undefined means not known yet, where 0 would mean no match.
  expect(await finderIn(drawnContent(document.body)).find("word", plain)).toBeUndefined();
});
