/*
 * Turns an unknown value into a chart specification, or throws at the first thing that is wrong.
 * Series and rows are checked and copied on their own; then comes what ties them together, such as
 * twin names and rows with equal fields, and then the mapping that the chart type needs. A pie has
 * rules of its own, while the other types share those for axes. The size is measured at the end,
 * on the finished copy.
 */
import { isRecord, withoutAbsent } from "@riziro/shared";
import type { ChartSeries, ChartSpec } from "@riziro/shared/charts";
import { assertFields, assertPlainArray, bytesOf, optionalText, refuse, requiredText } from "./fields";

const CHART_FIELDS = ["chartType", "xKey", "xAxisLabel", "nameKey", "valueKey", "layout", "series", "data"];
const SERIES_FIELDS = ["dataKey", "label", "valuePrefix", "valueSuffix"];
const MOST_SERIES = 8;
const MOST_ROWS = 200;
const MOST_FIELDS = 20;
const LARGEST_NUMBER = 1e15;
const MOST_BYTES = 64 * 1024;

type Rows = ChartSpec["data"];

/** A copy that holds what a chart may hold, and can be drawn. */
export function validateChartSpec(value: unknown): ChartSpec {
  if (!isRecord(value)) refuse("可视化图表规格无效");
  assertFields(value, CHART_FIELDS, "图表规格");
  const chartType = (["bar", "line", "pie", "scatter"] as const).find((type) => type === value.chartType);
  if (!chartType) refuse("可视化图表类型无效");
  const series = seriesOf(value.series);
  const data = rowsOf(value.data);
  // A series without a label goes by its dataKey, so dataKey "a" collides with a series "b" that
  // is labelled "a", although their keys differ.
  const legend = series.map(({ label, dataKey }) => label ?? dataKey);
  if (hasTwins(series.map(({ dataKey }) => dataKey)) || hasTwins(legend)) refuse("可视化图表系列或图例名称重复");
  const xKey = optionalText(value.xKey, 120, "xKey");
  const nameKey = optionalText(value.nameKey, 120, "nameKey");
  const valueKey = optionalText(value.valueKey, 120, "valueKey");
  const layout = (["horizontal", "vertical"] as const).find((known) => known === value.layout);
  if (value.layout !== undefined && !layout) refuse("可视化图表布局无效");
  // Sorted names make the order of fields irrelevant: a row { x, a } matches a row { a, x }.
  const fieldsOf = (row: Rows[number]) => JSON.stringify(Object.keys(row).sort());
  if (data.some((row) => fieldsOf(row) !== fieldsOf(data[0]!))) refuse("图表数据行必须具有相同字段结构");

  if (chartType === "pie") checkPie(data, series, nameKey, valueKey);
  else checkAxes(data, series, xKey, chartType === "scatter");

  const xAxisLabel = optionalText(value.xAxisLabel, 120, "xAxisLabel");
  const spec: ChartSpec = withoutAbsent({ chartType, xKey, xAxisLabel, nameKey, valueKey, layout, series, data });
  // Rows can keep every single limit and still be too much: 200 rows with 200 Chinese characters
  // each come to 120,000 bytes, and 65,536 are allowed.
  if (bytesOf(JSON.stringify(spec)) > MOST_BYTES) refuse("可视化图表规格超过 64 KiB");
  return spec;
}

function seriesOf(value: unknown): ChartSeries[] {
  if (!Array.isArray(value) || value.length < 1 || value.length > MOST_SERIES) refuse("可视化图表系列无效");
  // Refuses gaps and extra named properties as well. map would skip a gap, and that place would go
  // unchecked.
  assertPlainArray(value, "图表系列", MOST_SERIES);
  return value.map((series) => {
    if (!isRecord(series)) refuse("可视化图表系列无效");
    assertFields(series, SERIES_FIELDS, "图表系列");
    return withoutAbsent({
      dataKey: requiredText(series.dataKey, 64, "图表系列 dataKey"),
      label: optionalText(series.label, 120, "图表系列标签"),
      valuePrefix: optionalText(series.valuePrefix, 16, "图表前缀"),
      valueSuffix: optionalText(series.valueSuffix, 16, "图表后缀"),
    });
  });
}

function rowsOf(value: unknown): Rows {
  if (!Array.isArray(value) || value.length < 1 || value.length > MOST_ROWS) refuse("可视化图表数据无效");
  assertPlainArray(value, "图表数据", MOST_ROWS);
  // A shallow copy is enough, since the values have just been found to be strings or numbers.
  return value.map((row) => {
    if (!isRecord(row)) refuse("可视化图表数据行无效");
    const fields = Object.entries(row);
    if (fields.length > MOST_FIELDS) refuse("可视化图表数据行字段过多");
    if (!fields.every(([name, each]) => name.length <= 64 && isValue(each))) refuse("可视化图表数据值无效");
    return { ...(row as Rows[number]) };
  });
}

const isValue = (value: unknown) =>
  typeof value === "string" ? value.length <= 200 : isNumber(value) && Math.abs(value) <= LARGEST_NUMBER;

const isNumber = (value: unknown): value is number => typeof value === "number" && Number.isFinite(value);
const hasTwins = (names: readonly unknown[]) => new Set(names).size < names.length;

function checkPie(data: Rows, series: readonly ChartSeries[], nameKey = "", valueKey = ""): void {
  if (!nameKey || !valueKey || series.length !== 1 || series[0]!.dataKey !== valueKey) {
    refuse("饼图需要 nameKey、valueKey 和一个匹配的系列");
  }
  if (hasTwins(data.map((row) => row[nameKey]))) refuse("饼图分类名称重复，请先聚合数据");
  const values = data.map((row) => row[valueKey]);
  // Shares need a positive whole: 0 and 1 pass, a single 0 does not, nor does anything negative.
  const canBeShared =
    values.every((value) => isNumber(value) && value >= 0) && values.some((value) => Number(value) > 0);
  if (!canBeShared || data.some((row) => typeof row[nameKey] !== "string")) refuse("饼图数值必须非负且总和大于零");
}

function checkAxes(data: Rows, series: readonly ChartSeries[], xKey = "", isScatter: boolean): void {
  // Only a row's own fields count. Otherwise an xKey such as "toString" would find the inherited
  // method and pass as present.
  const places = data.map((row) => (Object.hasOwn(row, xKey) ? row[xKey] : undefined));
  if (!xKey || places.some((place) => place === undefined || (isScatter && !isNumber(place)))) {
    refuse("图表 xKey 映射无效");
  }
  if (series.some(({ dataKey }) => data.some((row) => !isNumber(row[dataKey])))) refuse("图表系列数值必须是有限数字");
}
