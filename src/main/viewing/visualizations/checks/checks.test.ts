/*
 * Runs each check on small inputs and compares the message of its refusal, where an empty text
 * means that the input is accepted. The tables pair each expected message with an input, often one
 * that breaks a single rule or lies just beyond a limit. Charts, style sheets, pages, fragments
 * and view states have a table each, and duplicate object ids a test of their own.
 */
import { expect, test } from "vitest";
import { validateChartSpec } from "./chart";
import { checkVisualizationCss } from "./css";
import { checkVisualizationFragment, checkVisualizationHtml } from "./html";
import { validateVisualizationObjects } from "./objects";
import { validateViewState } from "./view-state";

/**
 * Turns a throw into its message, so that accepted and refused inputs can stand in one table.
 */
const outcomeOf = (check: () => unknown): string => {
  try {
    check();
    return "";
  } catch (error) {
    return (error as Error).message;
  }
};

const bar = { chartType: "bar", xKey: "x", series: [{ dataKey: "a" }], data: [{ x: "甲", a: 1 }] };
/**
 * The second row names its fields in the other order on purpose, since order must not matter. The
 * zero is allowed because the other value makes the sum positive.
 */
const pie = {
  chartType: "pie",
  nameKey: "x",
  valueKey: "a",
  series: [{ dataKey: "a" }],
  data: [
    { x: "甲", a: 0 },
    { a: 1, x: "乙" },
  ],
};
const rows = (count: number, row: object = { x: "甲", a: 1 }) => Array.from({ length: count }, () => row);
/**
 * One field more than the 20 that a row may have.
 */
const wide = Object.fromEntries(Array.from({ length: 21 }, (_, index) => [`f${index}`, 1]));

test.each([
  ["", bar],
  ["", pie],
  ["", { ...bar, chartType: "line", data: [{ x: "甲", a: -1 }] }],
  ["可视化图表类型无效", { ...bar, chartType: "map" }],
  ["可视化图表规格包含不支持的字段: color", { ...bar, color: "red" }],
  ["可视化图表数据无效", { ...bar, data: rows(201) }],
  ["可视化图表系列无效", { ...bar, series: rows(9, { dataKey: "a" }) }],
  ["可视化图表数据行字段过多", { ...bar, data: [wide] }],
  ["可视化图表数据值无效", { ...bar, data: [{ x: "甲", a: 1e16 }] }],
  ["可视化图表系列或图例名称重复", { ...bar, series: [{ dataKey: "a" }, { dataKey: "b", label: "a" }] }],
  ["图表数据行必须具有相同字段结构", { ...bar, data: [{ x: "甲", a: 1 }, { x: "乙" }] }],
  ["图表系列数值必须是有限数字", { ...bar, data: [{ x: "甲", a: "1" }] }],
  ["图表 xKey 映射无效", { ...bar, chartType: "scatter" }],
  ["图表 xKey 映射无效", { ...bar, xKey: undefined }],
  ["饼图需要 nameKey、valueKey 和一个匹配的系列", { ...pie, valueKey: undefined }],
  ["饼图分类名称重复，请先聚合数据", { ...pie, data: [pie.data[0], { x: "甲", a: 2 }] }],
  ["饼图数值必须非负且总和大于零", { ...pie, data: [pie.data[0]] }],
  ["可视化图表规格超过 64 KiB", { ...bar, data: rows(200, { x: "甲".repeat(200), a: 1 }) }],
])("a chart: %s", (refusal, spec) => expect(outcomeOf(() => validateChartSpec(spec))).toBe(refusal));

const SYNTAX = "可视化 CSS 包含不支持的外部资源语法";
const OUTSIDE = "可视化 CSS 包含外部资源";
// Comment marks inside a string hide nothing, and a real comment inside url( does not hide the
// address after it. Names spelled with escapes are recognized too. The bare declarations in the
// second row show that the check needs no surrounding rule.
test.each([
  ["", "a { background: url(data:image/png;base64,AA==) } b { fill: url('#a') }"],
  ["", "color: red; content: '/*'"],
  [OUTSIDE, "a { background: url(https://example.com/a.png) }"],
  [OUTSIDE, `a { background: /* url(data: */ URL( "//example.com/a.png" ) }`],
  [OUTSIDE, `a { content: "/*"; background: url(http://a/b); x: "*/" }`],
  [OUTSIDE, String.raw`a { background: \75 rl("http://a") }`],
  [SYNTAX, `@import "a.css";`],
  ["可视化不允许外部 CSS", String.raw`@\69mport "a.css";`],
  [SYNTAX, `a { background: image-set("a.png" 1x) }`],
  [SYNTAX, "a { -moz-binding : url(#a) }"],
  ["可视化 CSS 无效", "a { color: red"],
])("a style sheet: %s %s", (refusal, css) => expect(outcomeOf(() => checkVisualizationCss(css))).toBe(refusal));

const LINK = "可视化 HTML 包含外部资源链接";
const RESOURCE = "可视化 HTML 包含外部资源";
const PARTS = "可视化片段如果包含 HTML 结构标签，必须是完整文档（doctype + html + head + body）";
// The size limit counts bytes: 180,000 Chinese characters take 540,000 bytes in UTF-8, more than
// the 524,288 of 512 KiB.
test.each([
  ["", `<img src="data:image/png;base64,AA=="><a href="#a">甲</a><svg><use href="#b"/><image href="data:,"/></svg>`],
  ["", `<button onclick="alert()">甲</button>`],
  ["可视化 HTML 为空或超过 512 KiB 限制", " \n"],
  ["可视化 HTML 为空或超过 512 KiB 限制", "甲".repeat(180_000)],
  [RESOURCE, `<img src="a.png">`],
  [RESOURCE, `<script src="data:,alert()"></script>`],
  [LINK, `<a href="https://example.com">甲</a>`],
  [LINK, `<svg><use xlink:href="http://a/b#c"/></svg>`],
  ["可视化 HTML 包含不支持的外部资源标签", "<template><iframe></iframe></template>"],
  ["可视化 HTML 包含不支持的外部资源属性", `<img srcset="a.png 2x">`],
  ["可视化 HTML 包含外部资源指令", `<meta http-equiv="refresh" content="0;url=http://a">`],
  [SYNTAX, `<style>@import "a.css"</style>`],
  [OUTSIDE, `<p style="background: url(a.png)">`],
])("a page: %s %.60s", (refusal, html) => expect(outcomeOf(() => checkVisualizationHtml(html))).toBe(refusal));

/**
 * The body holds a character outside ASCII, so the same document passes with a declared charset
 * and is refused without one.
 */
const whole = (meta: string) => `<!doctype html><html><head>${meta}</head><body>甲</body></html>`;
test.each([
  ["", "<p>a</p>"],
  ["", whole("<meta charset=utf-8>")],
  ["可视化片段不能包含 <main> 标签；根容器用 #widget", "<main>a</main>"],
  [PARTS, "<body>a</body>"],
  ['包含中文或非 ASCII 字符的完整 HTML 文档必须在 <head> 中声明 <meta charset="UTF-8">', whole("")],
  ["可视化片段必须使用 addEventListener，不能使用内联事件处理器", `<p onClick="a()">a</p>`],
])("a fragment: %s %.60s", (refusal, html) => expect(outcomeOf(() => checkVisualizationFragment(html))).toBe(refusal));

/**
 * Depth counts the steps below the root, so nested(32) is 33 objects, one inside the other.
 */
const nested = (depth: number): object => (depth === 0 ? {} : { a: nested(depth - 1) });
// The root and the array count as nodes too: 1998 items make 2000 and pass, one more is refused.
// The long text alone fills 16 KiB, and the JSON around it goes over.
test.each([
  ["", nested(32)],
  ["可视化视图状态超出节点或深度限制", nested(33)],
  ["", { a: Array.from({ length: 1998 }, () => 1) }],
  ["可视化视图状态超出节点或深度限制", { a: Array.from({ length: 1999 }, () => 1) }],
  ["可视化视图状态超过 16 KiB 限制", { a: "a".repeat(16_384) }],
  ["可视化视图状态不是有限 JSON", { a: NaN }],
  ["可视化视图状态必须是普通 JSON", { a: new Date() }],
  ["可视化视图状态必须是普通 JSON 对象", []],
])("a state: %s", (refusal, state) => expect(outcomeOf(() => validateViewState(state))).toBe(refusal));

test("two objects cannot have one id", () =>
  expect(outcomeOf(() => validateVisualizationObjects(rows(2, { id: "a", label: "甲" })))).toBe("可视化对象 id 重复"));
