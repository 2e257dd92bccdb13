/** A chart as an agent describes it: its data and what stands for what. How it looks is not the agent's to say. */
export interface ChartSpec {
  chartType: "bar" | "line" | "pie" | "scatter";
  xKey?: string;
  xAxisLabel?: string;
  nameKey?: string;
  valueKey?: string;
  /** "vertical" draws the bars of a bar chart lying. */
  layout?: "horizontal" | "vertical";
  series: ChartSeries[];
  /** All rows have the same fields. */
  data: Record<string, string | number>[];
}

export interface ChartSeries {
  dataKey: string;
  label?: string;
  valuePrefix?: string;
  valueSuffix?: string;
}

/** What a person has chosen in a visualization: plain JSON, as the visualization itself understands it. */
export type ViewState = Record<string, unknown>;

export const hasLyingBars = ({ chartType, layout }: ChartSpec) => chartType === "bar" && layout === "vertical";

/** What stands on the axis of categories, or for the piece of a pie. */
export const categoryOf = ({ xKey, nameKey }: Pick<ChartSpec, "xKey" | "nameKey">, row: ChartSpec["data"][number]) =>
  String(row[xKey ?? nameKey ?? ""] ?? "");

export const chartHeight = (spec: ChartSpec): number =>
  hasLyingBars(spec) ? Math.min(800, Math.max(280, 34 * spec.data.length + 70)) : 340;
