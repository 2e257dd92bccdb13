/*
 * Holds the audit to its two answers, the list of referenced pictures or the reason for a refusal,
 * and then checks how addresses are written into a sheet. Whole sheets go in as text, so
 * tokenizer, parser and rules are tested together.
 */
import { expect, test } from "vitest";
import { auditSkinCss, withAssetAddresses } from "./css-audit";

// An address in a comment or in `content` fetches nothing and must neither be refused nor listed.
// The string in type() names a format and is no address either.
test.each<[css: string, references: string[]]>([
  [`:root { --primary: 1 2% 3% } @media (width > 1px) { body { color: red } }`, []],
  [
    `a { background: url( "assets/bg.webp" ), URL(assets/b-2.svg) } /* url(https://a) */`,
    ["assets/bg.webp", "assets/b-2.svg"],
  ],
  [`a { background: image-set(url("assets/a.png") type("image/png") 1x) }`, ["assets/a.png"]],
  [`[class~="bg-primary/10"]::after { content: "https://a.b" } /* never closed`, []],
])("allows %s", (css, references) => {
  expect(auditSkinCss(css)).toEqual({ ok: true, assetRefs: references });
});

// A double backslash here is a single one in the sheet, so `u\72l` reaches the audit as an escaped
// spelling of url and must be caught like the plain one.
test.each<[css: string, reason: string]>([
  ...[
    `a { background: url(https://a.b/c.png) }`,
    `a { background: url("//a.b/c.png") }`,
    `a { background: url("data:image/png;base64,AAAA") }`,
    `a { background: url("file:///etc/a.png") }`,
    `a { background: url("assets/../a.png") }`,
    `a { background: url("assets/A.png") }`,
    `a { background: u\\72l(https://a.b/c.png) }`,
    `a { background: image-set("https://a.b/c.png" 1x) }`,
    `a { background: -webkit-image-set("https://a.b/c.png" 1x) }`,
    `a { background: im\\61ge-set("https://a.b/c.png" 1x) }`,
    `a { --x: "https://a.b/c.png"; background: image-set(var(--x) 1x) }`,
    `@property --x { syntax: "<url>"; inherits: false; initial-value: url(https://a.b) }`,
    `@supports (color: red) { a { filter: cross-fade(url(https://a.b/c.png), red) } }`,
  ].map((css): [string, string] => [css, "仅允许引用 assets/ 中的本地图片"]),
  [`a { background: src(var(--x)) }`, "参数格式非法"],
  [`a { background: url(var(--x)) }`, "参数格式非法"],
  [`a { background: url("assets/\\61.png") }`, "不允许使用 CSS 转义"],
  [`a { background: url(assets/a.png`, "缺少右括号"],
  [`@IMPORT "a.css";`, "不允许使用 @import"],
  [`@im\\70ort "https://a.b/c.css";`, "不允许使用 @import"],
  [`@font-face { src: local("a") }`, "不允许使用 @font-face"],
  [`a { content: "one\ntwo" }`, "未闭合或跨行的字符串"],
  [`a { content: "one`, "未闭合或跨行的字符串"],
])("refuses %s", (css, reason) => {
  // Only a part of the reason is compared, so the rest of the message may change freely.
  expect(auditSkinCss(css)).toEqual({ ok: false, reason: expect.stringContaining(reason) });
});

test("pictures get an address, and everything else stays as it was written", () => {
  // Has a quoted address with spaces around it, a bare one and one in a comment, since each takes
  // a different way through the code.
  const css = `a { background: url( 'assets/a.png' ) } /* url("assets/a.png") */ b { mask: url(assets/b.svg) }`;
  expect(withAssetAddresses(css, (reference) => `http://here/${reference}`)).toBe(
    `a { background: url( 'http://here/assets/a.png' ) } /* url("assets/a.png") */ b { mask: url(http://here/assets/b.svg) }`,
  );
});
