/*
 * Checks that a query finds text however it is written. The finder's places are cut out of the
 * written text, so a wrong offset shows as a wrong string. Those same passages are then the
 * measure for expressionFor, whose expression has to match them as a plain RegExp.
 */
import { expect, test } from "vitest";
import { createFinder, expressionFor, withWholeLetters, type FindOptions } from ".";

/**
 * Gives undefined where no finder was made, so a refused query cannot pass for one without hits.
 */
const found = (query: string, text: string, options?: Partial<FindOptions>) =>
  createFinder(query, options)?.(text).map(([from, to]) => text.slice(from, to));

// The search goes on at the end of a hit, so "aaaa" holds "aa" twice, not three times. "1. 2024年"
// does not hold "1.2", because a blank between two signs that are not Chinese or Japanese stays as
// one space.
test.each<[query: string, text: string, places: string[], options?: Partial<FindOptions>]>([
  ["(含税)", "总价（含税），另（ 含税 ）", ["（含税）", "（ 含税 ）"]],
  ["（2025）", "(2025)、２０２５", ["(2025)"]],
  ["2025", "２０２５年", ["２０２５"]],
  ["食用油", "⻝⽤油与食用油", ["⻝⽤油", "食用油"]],
  ["居⺠", "居民", ["居民"]],
  ["账户", "账⼾ 账戶", ["账⼾", "账戶"]],
  ["resume", "Résumé re\u0301sume\u0301", ["Résumé", "re\u0301sume\u0301"]],
  ["か", "が か\u3099 か", ["か"]],
  ["office", "oﬃce of\u00adfice", ["oﬃce", "of\u00adfice"]],
  ["istanbul", "İSTANBUL", ["İSTANBUL"]],
  ["第300章", "见 第 300 章", ["第 300 章"]],
  ["公司利益", "公司\n利益，公司\n\n利益", ["公司\n利益"]],
  ["new york", "New\n  York newyork", ["New\n  York"]],
  ["1.2", "1. 2024年，1.2", ["1.2"]],
  ["cat", "c at", []],
  ["𠮷野家", "去𠮷野家。", ["𠮷野家"]],
  ["Cat", "cat Cat", ["Cat"], { caseSensitive: true }],
  ["cat", "cat concatenate Cat, 小cat咪", ["cat", "Cat", "cat"], { wholeWord: true }],
  ["猫", "小猫咪", ["猫"], { wholeWord: true }],
  ["aa", "aaaa", ["aa", "aa"]],
  ["第.+?条", "第一条，第 二 条", ["第一条", "第 二 条"], { regex: true }],
  ["x*", "axxb", ["xx"], { regex: true }],
  ["第\\d+条", "（第12条）见第3条，第4条款", ["第12条", "第3条", "第4条"], { regex: true, wholeWord: true }],
  ["cats?", "cat cats concat 小cat咪", ["cat", "cats", "cat"], { regex: true, wholeWord: true }],
])("%j in %j", (query, text, places, options) => expect(found(query, text, options)).toEqual(places));

test("nothing to look for", () => {
  // Each of these comes out empty: blanks at the start are dropped, and so is the zero-width
  // space.
  for (const query of ["", " \n", "\u200b"]) expect(createFinder(query)).toBeUndefined();
  expect(createFinder("(", { regex: true })).toBeUndefined();
});

test("who takes nothing but expressions finds the same", () => {
  const text = "总价（含税）100㎡ 或 100 m2，⻝ 用油，re\u0301sume\u0301，oﬃce，New  York 与 Newyork，a.b 与 aXb";
  for (const query of ["(含税)", "税)100m2", "食用油", "Résumé", "office", "new york", "a.b", "m²"]) {
    const places = found(query, text);
    expect(places).not.toHaveLength(0);
    // The u flag has to stay off: signs beyond U+FFFF are spelled as two halves, and with it a
    // half matches no part of a pair.
    expect(text.match(new RegExp(expressionFor(query), "gi"))).toEqual(places);
  }
  const cased = "（Cat） (cat) （ＣＡＴ） (Cat) Ｃａｔ";
  for (const query of ["(Cat)", "Cat", "CAT"]) {
    const places = found(query, cased, { caseSensitive: true });
    expect(places).not.toHaveLength(0);
    expect(cased.match(new RegExp(expressionFor(query, { caseSensitive: true }), "g"))).toEqual(places);
  }
  const words = "调用api时，API（旧）与 apis、rapide\u0301，合同、api\u0301s，a.b";
  for (const [query, options] of [
    ["api", {}],
    ["API", { caseSensitive: true }],
    ["合", {}],
    ["a.b", { caseSensitive: true }],
    ["api.?", { regex: true }],
  ] as const) {
    const places = found(query, words, { ...options, wholeWord: true });
    expect(places).not.toHaveLength(0);
    // With the i flag, an expression built for "API" would match "api" too.
    const flags = "caseSensitive" in options ? "g" : "gi";
    expect(words.match(new RegExp(expressionFor(query, { ...options, wholeWord: true }), flags))).toEqual(places);
  }
});

test("parts of letters become the letters that they are read as", () => {
  expect(withWholeLetters("农夫⼭泉饮⽤⽔，⺠⻓⻝⼀⼾")).toBe("农夫山泉饮用水，民长食一户");
});

test("a long text is gone through once, however often it holds what is sought", () => {
  // The text is made comparable once, and each hit gets its offsets by halving the list of changed
  // parts.
  const text = "第一条 甲方应在 2025 年 3 月前向乙方支付货款，Payment（含税）。\n".repeat(20_000);
  const begun = performance.now();
  expect(found("payment(含税)", text)).toHaveLength(20_000);
  // Half a second, or a few on a busy machine. To begin anew at each place would take minutes.
  expect(performance.now() - begun).toBeLessThan(20_000);
});
