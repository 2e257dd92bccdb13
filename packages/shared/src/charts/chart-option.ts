/** A chart in the words of the library that draws it, the same on a page and in an exported file. */
import type { EChartsOption, SeriesOption } from "echarts";
import { categoryOf, hasLyingBars, type ChartSeries, type ChartSpec, type ViewState } from "./chart-spec";
import { CHART_PALETTE, type ChartTheme } from "./chart-theme";
import { asMarkup, inDigits, inLines, shortened, tickForm } from "./chart-words";

/** With more, each is only a speck in the way of the line. */
const MOST_SYMBOLS = 40;
/**
 * In pixels, for the chart as a whole, its tooltip and the names and numbers on its axes.
 */
const textSize = 12;
/** Fainter than any text, on light and on dark. */
const SWITCHED_OFF = "rgba(128, 128, 128, 0.6)";
/** Where the names of standing bars share one line, about as many characters as it has room for. */
const lineLength = 42;
/**
 * Up to here each category asks for its name. With 14 rows a line still has room for 42 / 14 = 3
 * characters, the fewest at which `inLines` breaks a name.
 */
const FEW_ROWS = 14;
/**
 * The "…" counts too: a name of 13 characters keeps 11 of them.
 */
const longestLegendName = 12;

/** Tells them apart without their colours. What stands alone, or first, needs no pattern. */
const PATTERNS = [
  { color: "transparent" },
  { dashArrayX: [1, 0], dashArrayY: [1.5, 5], rotation: -Math.PI / 4 },
  {
    symbol: "circle",
    dashArrayX: [
      [7, 7],
      [0, 7, 7, 0],
    ],
    dashArrayY: [7, 0],
    symbolSize: 0.5,
  },
  { dashArrayX: [1, 0], dashArrayY: [1.5, 5], rotation: Math.PI / 4 },
  { dashArrayX: [1, 0], dashArrayY: [1.5, 5] },
  {
    symbol: "triangle",
    dashArrayX: [
      [9, 9],
      [0, 9, 9, 0],
    ],
    dashArrayY: [9, 0],
    symbolSize: 0.55,
  },
].map((pattern) => ({ color: "rgba(255, 255, 255, 0.4)", ...pattern }));

/**
 * Takes a part of 1. Small shares get two digits and others three, and `Number` drops zeros at the
 * end: 0.0456 becomes 4.6%, 0.1234 becomes 12.3%, and 0.5 becomes 50%.
 */
const asShare = (part: number) => `${Number((part * 100).toPrecision(part < 0.1 ? 2 : 3))}%`;
const seriesName = ({ label, dataKey }: ChartSeries) => label ?? dataKey;

/**
 * These must be the very names that `pieOf` and `seriesOf` give to what they draw, since the
 * legend finds its entries by name.
 */
const legendNamesOf = ({ chartType, nameKey = "", series, data }: ChartSpec): string[] =>
  chartType === "pie" ? data.map((row) => String(row[nameKey])) : series.map(seriesName);

/**
 * Legend, series and axes are each built from the same spec, and a pie gets no axes.
 * `hiddenSeries` holds names as the legend knows them, so a label where there is one, not the
 * `dataKey`. A view state can hold anything: what is not a list hides nothing, and entries that
 * are no names match nothing.
 */
export function chartSpecToChartOption(spec: ChartSpec, theme: ChartTheme, viewState?: ViewState): EChartsOption {
  const { foreground, muted, border, background, fontFamily, palette = CHART_PALETTE } = theme;
  // Without a font this spreads to nothing, and the library keeps its own.
  const font = fontFamily && { fontFamily };
  const { hiddenSeries } = viewState ?? {};
  const hidden = new Set(Array.isArray(hiddenSeries) ? hiddenSeries : []);
  return {
    animation: false,
    color: [...palette],
    backgroundColor: "transparent",
    textStyle: { color: foreground, fontSize: textSize, ...font },
    // The page tells what a chart is about, and has its data as a table.
    aria: { enabled: true, label: { enabled: false }, decal: { show: true, decals: PATTERNS } },
    tooltip: {
      trigger: spec.chartType === "line" ? "axis" : "item",
      renderMode: "html",
      confine: true,
      borderWidth: 1,
      backgroundColor: background,
      borderColor: border,
      textStyle: { color: foreground, fontSize: textSize, ...font },
      axisPointer: { lineStyle: { color: muted } },
    },
    legend: {
      type: "scroll",
      bottom: 0,
      formatter: legendFormOf(spec),
      tooltip: { show: true },
      textStyle: { color: muted },
      inactiveColor: SWITCHED_OFF,
      pageIconColor: muted,
      pageIconInactiveColor: SWITCHED_OFF,
      pageTextStyle: { color: muted },
      selected: Object.fromEntries(legendNamesOf(spec).map((name) => [name, !hidden.has(name)])),
    },
    series:
      spec.chartType === "pie" ? [pieOf(spec, theme)] : spec.series.map((series) => seriesOf(series, spec, theme)),
    ...(spec.chartType !== "pie" && axesOf(spec, theme)),
  };
}

/**
 * The legend of a pie also tells shares, as its pieces have no labels until pointed at. The whole
 * is the sum of all rows, hidden ones included: values of 1 and 3 give 25% and 75%. Names are
 * shortened only for display, and shares are looked up by the full name.
 */
function legendFormOf({ chartType, nameKey = "", valueKey = "", data }: ChartSpec) {
  const short = (name: string) => shortened(name, longestLegendName);
  if (chartType !== "pie") return short;
  const valueOf = (row: ChartSpec["data"][number]) => Number(row[valueKey]);
  const whole = data.reduce((sum, row) => sum + valueOf(row), 0);
  const parts = new Map(data.map((row) => [String(row[nameKey]), valueOf(row) / whole]));
  return (name: string) => `${short(name)} ${asShare(parts.get(name) ?? 0)}`;
}

/**
 * Takes the series first and gives back what the library calls with each value: with the prefix
 * "¥", 12345 is written as "¥12,345".
 */
const formatter =
  ({ valuePrefix = "", valueSuffix = "" }: ChartSeries) =>
  (value: unknown) =>
    `${valuePrefix}${inDigits(value)}${valueSuffix}`;

/**
 * The pieces come from `nameKey` and `valueKey`. The first series only lends its prefix and suffix
 * to the tooltip, but it has to be there.
 */
function pieOf(
  { series, data, nameKey = "", valueKey = "" }: ChartSpec,
  { foreground, background }: ChartTheme,
): SeriesOption {
  // The library counts `percent` up to 100, while `asShare` takes a part of 1, hence the division.
  return {
    type: "pie",
    radius: ["0%", "62%"],
    center: ["50%", "45%"],
    avoidLabelOverlap: true,
    itemStyle: { borderColor: background, borderWidth: 1 },
    label: { show: false },
    emphasis: {
      label: { show: true, color: foreground, formatter: ({ percent = 0 }) => asShare(percent / 100) },
    },
    tooltip: { valueFormatter: formatter(series[0]!) },
    data: data.map((row) => ({ name: String(row[nameKey]), value: Number(row[valueKey]) })),
  };
}

function seriesOf(series: ChartSeries, spec: ChartSpec, { barRadius = 2, background }: ChartTheme): SeriesOption {
  const { chartType, data, xKey = "" } = spec;
  const { dataKey } = series;
  const common = { name: seriesName(series), tooltip: { valueFormatter: formatter(series) } };
  // Only lines use these. At 40 rows every point still has its circle, at 41 none is shown.
  const symbols = {
    symbol: "circle",
    symbolSize: 9,
    showSymbol: data.length <= MOST_SYMBOLS,
    itemStyle: { borderColor: background, borderWidth: 1.5 },
  };
  // One value for each row, in the order of the rows. The categories in `axesOf` follow the same
  // order, and that alone puts a value above its name.
  const values = data.map((row) => row[dataKey]!);
  if (chartType === "scatter") {
    // Points need a form for the whole tooltip, since `valueFormatter` writes single values and
    // knows nothing of the other fields in a row.
    const tooltip = { ...common.tooltip, formatter: pointFormOf(series, spec) };
    const points = data.map((row) => [row[xKey]!, row[dataKey]!]);
    return { ...common, tooltip, type: "scatter", symbolSize: 9, data: points };
  }
  return chartType === "line"
    ? { ...common, ...symbols, type: "line", connectNulls: false, data: values }
    : { ...common, type: "bar", barMaxWidth: 40, itemStyle: { borderRadius: barRadius }, data: values };
}

/** A point has two values, and often a name in another field. */
function pointFormOf(series: ChartSeries, { data, xKey = "", xAxisLabel = xKey }: ChartSpec) {
  // `dataIndex` finds the row only because `seriesOf` makes one point per row, in order. Leaving
  // out rows there would show the wrong names here.
  return ({ dataIndex }: { dataIndex: number }) => {
    const row = data[dataIndex]!;
    const names = Object.values(row).filter((value) => typeof value === "string");
    const values = [
      `${xAxisLabel}：${inDigits(row[xKey])}`,
      `${seriesName(series)}：${formatter(series)(row[series.dataKey])}`,
    ];
    // Without names the first part is empty and is dropped, so no blank line stays. Each part is
    // escaped before joining: signs in the data show as text, and `<br>` still breaks the line.
    return [names.join(" · "), ...values].filter(Boolean).map(asMarkup).join("<br>");
  };
}

/** Where a line or points would fill less than half of the height above zero, they get all of it. */
function isFarFromZero(values: readonly number[]): boolean {
  // From 60 to 100 the axis need not reach zero, as 60 is more than 50; from 40 to 100 it does.
  // The second half of the test is the same for values below zero. Equal values, or none, leave
  // the axis at zero.
  const [low, high] = [Math.min(...values), Math.max(...values)];
  return low < high && (low > high / 2 || high < low / 2);
}

function axesOf(spec: ChartSpec, { border, muted }: ChartTheme): Pick<EChartsOption, "grid" | "xAxis" | "yAxis"> {
  const { chartType, series, data, xAxisLabel, xKey = "" } = spec;
  const isLying = hasLyingBars(spec);
  const labels = { color: muted, fontSize: textSize, hideOverlap: true };
  const style = {
    axisLine: { lineStyle: { color: border } },
    axisTick: { show: false },
    axisLabel: labels,
    nameTextStyle: { color: muted },
    splitLine: { lineStyle: { color: border } },
  };
  // `tickForm` may give false, which spreads to nothing and leaves the ticks to the library. Bars
  // with a negative value get no `min`, or that value would be cut off.
  const valueAxis = (numbers: number[], units: string[]) => ({
    ...style,
    type: "value" as const,
    axisLabel: { ...labels, ...tickForm(numbers, units) },
    // The length of a bar says how much it is.
    ...(chartType === "bar" ? !numbers.some((each) => each < 0) && { min: 0 } : { scale: isFarFromZero(numbers) }),
  });
  // All series share one axis, so its range and ticks are chosen from the numbers and units of all
  // together.
  const values = valueAxis(
    series.flatMap(({ dataKey }) => data.map((row) => Number(row[dataKey]))),
    series.map(({ valuePrefix = "", valueSuffix = "" }) => valuePrefix + valueSuffix),
  );
  // Six standing bars get 7 characters a line. From 15 rows on it would be 2, too few for
  // `inLines`, which then leaves names whole.
  const room = isLying ? { perLine: 12, lines: 2 } : { perLine: Math.floor(lineLength / data.length), lines: 4 };
  const categories = {
    ...style,
    type: "category" as const,
    axisLabel: {
      ...labels,
      // Breaks only the label; the category keeps its full name.
      formatter: (name: string) => inLines(name, room),
      // By itself the axis would leave out every other one long before they touch, and cut off the last of many.
      ...(data.length <= FEW_ROWS ? { interval: 0 } : { showMaxLabel: true }),
    },
    data: data.map((row) => categoryOf(spec, row)),
  };
  // A function, since only scatter charts have numbers at `xKey`. The axis label serves as the
  // unit: if it says "万元", ticks are not counted in 万 once more.
  const measured = () => ({
    ...valueAxis(
      data.map((row) => Number(row[xKey])),
      [xAxisLabel ?? xKey],
    ),
    name: xAxisLabel ?? "",
    nameLocation: "middle" as const,
    nameGap: 26,
  });
  // Lying bars swap the two axes. A category axis counts upwards from the bottom, so `inverse`
  // puts the first row on top. The space at the bottom is for the legend.
  return {
    grid: { left: 12, right: 16, top: 12, bottom: 52, outerBoundsMode: "same", outerBoundsContain: "all" },
    xAxis: chartType === "scatter" ? measured() : isLying ? values : categories,
    yAxis: isLying ? { ...categories, inverse: true } : values,
  };
}
