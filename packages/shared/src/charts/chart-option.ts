/** A chart in the words of the library that draws it, the same on a page and in an exported file. */
import type { EChartsOption, SeriesOption } from "echarts";
import { categoryOf, hasLyingBars, type ChartSeries, type ChartSpec, type ViewState } from "./chart-spec";
import { CHART_PALETTE, type ChartTheme } from "./chart-theme";
import { inDigits, inLines, tickForm } from "./chart-words";

/** With more, each is only a speck in the way of the line. */
const MOST_SYMBOLS = 40;
const textSize = 12;
/** Fainter than any text, on light and on dark. */
const SWITCHED_OFF = "rgba(128, 128, 128, 0.6)";
/** Where the names of standing bars share one line, about as many characters as it has room for. */
const lineLength = 42;
const FEW_ROWS = 14;

const nameOf = ({ label, dataKey }: ChartSeries) => label ?? dataKey;

const legendNamesOf = ({ chartType, nameKey = "", series, data }: ChartSpec): string[] =>
  chartType === "pie" ? data.map((row) => String(row[nameKey])) : series.map(nameOf);

export function chartSpecToChartOption(spec: ChartSpec, theme: ChartTheme, viewState?: ViewState): EChartsOption {
  const { foreground, muted, border, background, fontFamily, palette = CHART_PALETTE } = theme;
  const font = fontFamily && { fontFamily };
  const { hiddenSeries } = viewState ?? {};
  const hidden = new Set(Array.isArray(hiddenSeries) ? hiddenSeries : []);
  return {
    animation: false,
    color: [...palette],
    backgroundColor: "transparent",
    textStyle: { color: foreground, fontSize: textSize, ...font },
    aria: { enabled: true, decal: { show: true } },
    tooltip: {
      trigger: spec.chartType === "line" ? "axis" : "item",
      renderMode: "html",
      confine: true,
      borderWidth: 1,
      backgroundColor: background,
      borderColor: border,
      textStyle: { color: foreground, fontSize: textSize, ...font },
    },
    legend: {
      type: "scroll",
      bottom: 0,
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

const formatter =
  ({ valuePrefix = "", valueSuffix = "" }: ChartSeries) =>
  (value: unknown) =>
    `${valuePrefix}${inDigits(value)}${valueSuffix}`;

function pieOf({ series, data, nameKey = "", valueKey = "" }: ChartSpec, { foreground }: ChartTheme): SeriesOption {
  return {
    type: "pie",
    radius: ["0%", "62%"],
    center: ["50%", "45%"],
    avoidLabelOverlap: true,
    label: { show: false },
    emphasis: { label: { show: true, color: foreground } },
    tooltip: { valueFormatter: formatter(series[0]!) },
    data: data.map((row) => ({ name: String(row[nameKey]), value: Number(row[valueKey]) })),
  };
}

function seriesOf(series: ChartSeries, spec: ChartSpec, { barRadius = 2 }: ChartTheme): SeriesOption {
  const { chartType, data, xKey = "" } = spec;
  const { dataKey } = series;
  const common = { name: nameOf(series), tooltip: { valueFormatter: formatter(series) } };
  const symbols = { symbolSize: 9, showSymbol: data.length <= MOST_SYMBOLS };
  const values = data.map((row) => row[dataKey]!);
  if (chartType === "scatter") {
    return { ...common, type: "scatter", symbolSize: 9, data: data.map((row) => [row[xKey]!, row[dataKey]!]) };
  }
  return chartType === "line"
    ? { ...common, ...symbols, type: "line", connectNulls: false, data: values }
    : { ...common, type: "bar", barMaxWidth: 40, itemStyle: { borderRadius: barRadius }, data: values };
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
  const valueAxis = (numbers: number[], units: (string | undefined)[]) => ({
    ...style,
    type: "value" as const,
    axisLabel: { ...labels, ...tickForm(numbers, units) },
    ...(chartType === "bar" && !numbers.some((each) => each < 0) && { min: 0 }),
  });
  const values = valueAxis(
    series.flatMap(({ dataKey }) => data.map((row) => Number(row[dataKey]))),
    series.flatMap(({ valuePrefix, valueSuffix }) => [valuePrefix, valueSuffix]),
  );
  const room = isLying ? { perLine: 12, lines: 2 } : { perLine: Math.floor(lineLength / data.length), lines: 4 };
  const categories = {
    ...style,
    type: "category" as const,
    axisLabel: {
      ...labels,
      formatter: (name: string) => inLines(name, room),
      // By itself the axis would leave out every other one long before they touch.
      ...(data.length <= FEW_ROWS && { interval: 0 }),
    },
    data: data.map((row) => categoryOf(spec, row)),
  };
  const measured = () => ({
    ...valueAxis(
      data.map((row) => Number(row[xKey])),
      [xAxisLabel, xKey],
    ),
    name: xAxisLabel ?? "",
    nameLocation: "middle" as const,
    nameGap: 26,
  });
  return {
    grid: { left: 12, right: 16, top: 12, bottom: 52, outerBoundsMode: "same", outerBoundsContain: "all" },
    xAxis: chartType === "scatter" ? measured() : isLying ? values : categories,
    yAxis: isLying ? { ...categories, inverse: true } : values,
  };
}
