/*
 * Checks the chart helpers through their plain results, without drawing anything: heights, theme,
 * chart options, and the writing of numbers and names. Most charts come from one small builder,
 * which each test changes only where it matters.
 */
import { expect, test } from "vitest";
import { chartHeight, chartSpecToChartOption, chartThemeOf, inDigits, inLines, tickForm, type ChartSpec } from ".";

/**
 * `fields` come last, so they replace what is set before them, the data too.
 */
const chart = (fields: Partial<ChartSpec>, values: number[] = [1, 2]): ChartSpec => ({
  chartType: "bar",
  xKey: "x",
  series: [{ dataKey: "a", label: "甲" }],
  data: values.map((a, index) => ({ x: `第${index}`, a })),
  ...fields,
});

// 34 pixels a row and 70 more: 3 rows need 172 and are raised to 280, 20 need 750, and 30 need
// 1090 and are held at 800.
test.each([
  [280, "vertical", 3],
  [750, "vertical", 20],
  [800, "vertical", 30],
  [340, "horizontal", 30],
] as const)("%d pixels for %s bars in %d rows", (height, layout, count) =>
  expect(
    chartHeight(
      chart(
        { layout },
        Array.from({ length: count }, () => 1),
      ),
    ),
  ).toBe(height),
);

test.each([
  ["0.5rem", 2],
  ["30px", 4],
  ["round", 2],
])("a radius of %s rounds bars by %d", (radius, barRadius) =>
  expect(chartThemeOf({ "--radius": radius }).barRadius).toBe(barRadius),
);

test("colours are taken as the page writes them", () =>
  expect(
    chartThemeOf({ "--foreground": "220 14% 96%", "--border": " #fff ", "--background": "rgb(1,2,3)" }),
  ).toMatchObject({ foreground: "hsl(220 14% 96%)", border: "#fff", background: "rgb(1,2,3)", muted: "#737373" }));

test("bars begin at zero unless one is negative, and lie with their names down the side", () => {
  const theme = chartThemeOf({});
  expect(chartSpecToChartOption(chart({}), theme).yAxis).toMatchObject({ type: "value", min: 0 });
  expect(chartSpecToChartOption(chart({}, [1, -1]), theme).yAxis).not.toHaveProperty("min");
  const { xAxis, yAxis } = chartSpecToChartOption(chart({ layout: "vertical" }), theme);
  expect(xAxis).toMatchObject({ min: 0 });
  expect(yAxis).toMatchObject({ type: "category", inverse: true, data: ["第0", "第1"] });
});

test("the legend leaves out what the person has hidden", () => {
  // The series is hidden by its label, not by its key "a"; the 1 matches no name.
  const option = chartSpecToChartOption(chart({}), chartThemeOf({}), { hiddenSeries: ["甲", 1] });
  expect(option.legend).toMatchObject({ selected: { 甲: false } });
});

test("numbers and names are written as people read them", () => {
  const written = ["2026", "62,345,678.5", "0.3", "0.00000012", "甲"];
  expect([2026, 62345678.5, 0.1 + 0.2, 1.2e-7, "甲"].map(inDigits)).toEqual(written);
  // `tickForm` may return false, which `?.` would not skip.
  const ticks = tickForm([180_000_000], [" 元"]) || undefined;
  expect([0, 30_000_000, -180_000_000].map((value) => ticks?.formatter(value))).toEqual(["0", "3000 万", "-1.8 亿"]);
  expect([tickForm([180_000_000], [" 万元"]), tickForm([12_000], [""])]).toEqual([false, false]);
  const room = { perLine: 4, lines: 2 };
  // Five letters at 4 a line make two lines of 3 and 2. Eleven would need three lines, so two full
  // ones end in "…".
  expect(["品牌与内容", "供应链协同与物流事业部", "2026-01-01"].map((name) => inLines(name, room))).toEqual([
    "品牌与\n内容",
    "供应链协\n同与物流…",
    "2026-01-01",
  ]);
});
