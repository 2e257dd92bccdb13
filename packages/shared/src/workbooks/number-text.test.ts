/*
 * Hands numberText a format and a value and compares the whole text, with undefined expected where
 * none can be given; formats listed as numbers are looked up with builtInFormat first.
 */
import { expect, test } from "vitest";
import { builtInFormat, numberText } from ".";

// 46386.6 is 2026-12-30 and 0.6 of a day, which is 51,840 seconds or 14:24. 0.00123 of a day is
// 106.272 seconds, hence 01:46.3.
test.each([
  [28, 46386.6, "12月30日"],
  [34, 46386.6, "下午2时24分"],
  ['h"时"mm"分"', 0.6, "14时24分"],
  ['[h]"小时"mm"分"', 1.52, "36小时28分"],
  ["mm:ss.0", 0.00123, "01:46.3"],
  ["[$-804]aaaa", 46386, "星期三"],
  ["[DBNum1]yyyy年m月d日", 46386, "二〇二六年十二月三十日"],
  ["yyyy/m/d", -1, undefined],
  ['[$-130000]yyyy"年"m"月"d"日"', 46386, undefined],
  ['[$-404]e"年"m"月"', 46386, undefined],
  ['[$-F800]e"年"m"月"', 46386, "2026年12月"],
  ["[DBNum2]General", 1e12, "壹兆"],
  ["[DBNum2]General", 1_000_050_000_000, "壹兆零伍仟万"],
  ["[DBNum2]General", 100_200_030.5, "壹亿零贰拾万零叁拾.伍"],
  ["[DBNum2][$-804]0元", 10_000_000_001, "壹佰亿零壹元"],
  ["[DBNum1]General", 12, "一十二"],
  ["[DBNum2]0角0分;;整", 45, "肆角伍分"],
  ["[DBNum2]0角0分;;整", 0, "整"],
  ['0!.0,"万"', 123_456, "12.3万"],
  ['[>=10000]0!.0000"万";0', 123_456, "12.3456万"],
  ['[>=10000]0!.0,"万";0', -5, "-5"],
  ["#,##0.00_);[Red](#,##0.00)", -1_234_567.891, "(1,234,567.89)"],
  ["0.00", 1.005, "1.01"],
  ["0.00", -0.001, "0.00"],
  ["000-0000-0000", 13_812_345_678, "138-1234-5678"],
  ["0.0%", 0.0125, "1.3%"],
  ["$#,##0,K", 1_234_567, undefined],
  ["# ?/?", 0.75, undefined],
])("format %s writes %d as %s", (format, value, text) =>
  expect(numberText(typeof format === "number" ? builtInFormat(format)! : format, value)).toBe(text),
);

// Day 0 is moved on by 1462, which is 1904/1/1 when counted from 1900.
test("days are counted from 1904 in some workbooks", () => expect(numberText("yyyy/m/d", 0, true)).toBe("1904/1/1"));
