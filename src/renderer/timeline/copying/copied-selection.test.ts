// @vitest-environment jsdom
import { expect, test } from "vitest";
import { copySelection, linesOf, plainHtmlOf } from "./copied-selection";

/**
 * The range begins before the first match of `from` and ends after the first match of `to`, so
 * both elements are selected whole, tags included.
 */
function htmlOf(page: string, from: string, to = from): string {
  document.body.innerHTML = page;
  const range = document.createRange();
  range.setStartBefore(document.querySelector(from)!);
  range.setEndAfter(document.querySelector(to)!);
  return plainHtmlOf(range);
}

// In the part of a list, the range holds only the two items; the `ul` comes back because it is
// their common ancestor. The `p` around the bare word does not, as part of a paragraph can stand
// alone. In the note, the verbatim code goes because a drawn form follows it, and the boxes inside
// the span are unwrapped so that the sentence stays one line.
test.each([
  ["looks and controls", '<p id="a" style="color:red" class="x">甲<button>复制</button></p>', "#a", "#a", "<p>甲</p>"],
  [
    "a frame",
    '<div id="a"><div>标题</div><pre><code><span>一\n</span></code></pre></div>',
    "#a",
    "#a",
    "<p>标题</p><pre><code>一\n</code></pre>",
  ],
  [
    "part of a list",
    '<ul><li id="a">甲</li><li id="b">乙</li><li>丙</li></ul>',
    "#a",
    "#b",
    "<ul><li>甲</li><li>乙</li></ul>",
  ],
  ["words", '<p>甲<b id="a">乙</b>丙</p>', "#a", "#a", "乙"],
  ["a link", '<a id="a" href="https://a.test/" onclick="x()">甲</a>', "#a", "#a", '<a href="https://a.test/">甲</a>'],
  ["a formula", '<span id="a"><math><mi>x</mi><annotation>x^2</annotation></math></span>', "#a", "#a", "$x^2$"],
  [
    "a formula in a note",
    '<div id="a">由<span><code data-verbatim="formula">$x$</code><span data-drawn><div><p><math><annotation>x</annotation></math></p></div></span></span>得</div>',
    "#a",
    "#a",
    "<p>由$x$得</p>",
  ],
])("of %s only the form is copied", (_, page, from, to, html) => expect(htmlOf(page, from, to)).toBe(html));

test("a formula is copied as it is written, and also when only a part of it is selected", () => {
  document.body.innerHTML =
    '<p>由 <span class="katex"><span class="katex-mathml"><math><mi>x</mi><annotation>x^2</annotation></math></span><span aria-hidden="true"><b id="a">x</b>2</span></span> 得</p><ul><li>一</li><li>二</li></ul>';
  const copied = new Map<string, string>();
  const copy = (start: Node, end: Node) => {
    // The end offset is the number of child nodes, so everything inside `end` is selected.
    getSelection()!.setBaseAndExtent(start, 0, end, end.childNodes.length);
    const clipboardData = { setData: (kind: string, text: string) => copied.set(kind, text) };
    copySelection({ target: document.body, clipboardData, preventDefault() {} } as never);
    return copied.get("text/plain");
  };
  expect(copy(document.body, document.body)).toBe("由 $x^2$ 得\n\n一\n二");
  // This piece lies in the drawn half, which holds no source; the selection has to widen to the
  // whole `.katex` to reach the annotation.
  const part = document.querySelector("#a")!;
  expect(copy(part, part)).toBe("$x^2$");
});

// Breaks within a cell become spaces, since a newline would read as another row. The empty first
// heading leaves just the tab that precedes its neighbour.
test("a table keeps its rows and cells as text, whatever stands in these", () =>
  expect(
    linesOf(
      "<p>表</p><table><tr><th></th><th><p>一</p><p>月</p></th></tr><tr><td><p>王</p></td><td>1<br>2</td></tr></table><p>完</p>",
    ),
  ).toBe("表\n\n\t一 月\n王\t1 2\n\n完"));
