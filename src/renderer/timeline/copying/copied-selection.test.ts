// @vitest-environment jsdom
import { expect, test } from "vitest";
import { plainHtmlOf } from "./copied-selection";

function htmlOf(page: string, from: string, to = from): string {
  document.body.innerHTML = page;
  const range = document.createRange();
  range.setStartBefore(document.querySelector(from)!);
  range.setEndAfter(document.querySelector(to)!);
  return plainHtmlOf(range);
}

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
])("of %s only the form is copied", (_, page, from, to, html) => expect(htmlOf(page, from, to)).toBe(html));
