/*
 * Renders short samples through the Markdown plugins to static HTML and checks which typed signs
 * stay as text and which become formatting. Each sample is a single paragraph.
 */
import { createElement } from "react";
import { renderToStaticMarkup } from "react-dom/server";
import Markdown from "react-markdown";
import remarkCjkFriendly from "remark-cjk-friendly/parseOnly";
import remarkGfm from "remark-gfm";
import { expect, test } from "vitest";
import { typedMarks } from "./typed-marks";
import { writtenText } from "./written-text";

test.each([
  ["看看 __init__.py 和 a/_b_/c_d", "看看 __init__.py 和 a/_b_/c_d"],
  ["2*3*4 和 a*b*c", "2*3*4 和 a*b*c"],
  ["长*宽，体积=长*宽*高", "长*宽，体积=长*宽*高"],
  ["src/*.ts 和 test/*.ts，a/**/b 和 c/**/d", "src/*.ts 和 test/*.ts，a/**/b 和 c/**/d"],
  ["a**2 + b**2，**a2**b", "a**2 + b**2，<strong>a2</strong>b"],
  ["这是**重点**，*斜体*，*a* b", "这是<strong>重点</strong>，<em>斜体</em>，<em>a</em> b"],
  ["[__x__](https://a.example/b_c_d)", '<a href="https://a.example/b_c_d">__x__</a>'],
  ["`__a__` ~~b~~", "<code>__a__</code> <del>b</del>"],
  ["^\\w+\\.js$ \\*a* C:\\\\b R&amp;D", "^\\w+\\.js$ \\*a* C:\\\\b R&amp;amp;D"],
  ["if x:\n    return *y*\n\tnpm i \\\n  a", "if x:<br/>    return <em>y</em><br/>\tnpm i \\<br/>  a"],
])("%s", (children, drawn) => {
  // typedMarks comes after writtenText because its tree step replaces the break nodes that
  // writtenText makes from line ends. In the other order they would remain breaks, and the
  // indentation in the last sample would be trimmed.
  const remarkPlugins = [remarkGfm, remarkCjkFriendly, writtenText, typedMarks];
  expect(renderToStaticMarkup(createElement(Markdown, { remarkPlugins, children }))).toBe(`<p>${drawn}</p>`);
});
