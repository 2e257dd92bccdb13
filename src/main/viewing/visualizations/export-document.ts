/** A visualization as a file that anybody can open, without us and without a network. */
import {
  asMarkup,
  chartHeight,
  chartSpecToChartOption,
  chartThemeOf,
  type ChartSpec,
  type ViewState,
} from "@riziro/shared/charts";
import type { VisualizationContent } from "@riziro/shared/messages";
import {
  defaultTheme,
  filterTheme,
  jsonInScript,
  LAYOUT_RULES,
  PAGE_POLICY,
  renderVisualizationFormulas,
  themeDeclarations,
  themeFor,
  type VisualizationTheme,
} from "@riziro/shared/visualization-pages";
import { validateViewState } from "./checks/view-state";

/**
 * Width of a drawn chart in pixels. The page's maximum adds twice its padding of 32, which gives
 * 800.
 */
const WIDTH = 736;

/**
 * Source of a script that runs in the exported page, not here. State lives in memory only, so
 * reopening the file starts from `initial` again. Values go in and out as copies, and listeners
 * are called synchronously: a setState made from within a stateUpdated listener is ignored, which
 * prevents endless recursion. At DOMContentLoaded the state is reset and told once more, for
 * listeners that were added while the page was being parsed.
 */
const stateScript = (initial: ViewState): string => `(() => {
  const initial = ${jsonInScript(initial)};
  const copy = (state) => JSON.parse(JSON.stringify(state));
  let state = copy(initial);
  let isTelling = false;
  function tell() {
    if (isTelling) return;
    isTelling = true;
    try {
      dispatchEvent(new CustomEvent("stateUpdated", { detail: copy(state) }));
    } finally {
      isTelling = false;
    }
  }
  const riziroVisualization = Object.freeze({
    getState: () => copy(state),
    setState(value) {
      if (isTelling) return;
      const text = typeof value === "object" && value !== null && !Array.isArray(value) ? JSON.stringify(value) : "";
      if (!text || new TextEncoder().encode(text).length > 16384) throw new Error("Invalid visualization state");
      state = JSON.parse(text);
      tell();
    },
    selectObject() {},
  });
  Object.defineProperty(window, "riziroVisualization", { value: riziroVisualization });
  addEventListener("DOMContentLoaded", () => {
    state = copy(initial);
    tell();
  });
})()`;

export async function buildVisualizationHtmlDocument(
  { record, html }: VisualizationContent,
  viewState: ViewState,
  givenTheme?: Record<string, unknown>,
): Promise<string> {
  const theme = { ...defaultTheme, ...filterTheme(givenTheme ?? {}) };
  // Validated before it is written into the script, so a bad state fails the export instead of the
  // opened page.
  const state = validateViewState(viewState);
  const { chart, title, summary } = record;
  // A chart is drawn here and followed by its data as a table; a page of the agent's own supplies
  // its markup itself.
  const content = chart
    ? `<h2>${asMarkup(title)}</h2><p>${asMarkup(summary)}</p>${await drawChart(chart, theme, state)}${tableOf(chart)}`
    : renderVisualizationFormulas(html);
  // `:where` has no specificity, so a page's own rule for body wins even though this style comes
  // after it.
  const own = [
    `:where(body){background:var(--background);max-width:${WIDTH + 64}px;margin:0 auto;padding:32px}`,
    "table{width:100%;margin-top:24px;border-collapse:collapse}",
    "th,td{padding:6px 8px;border-bottom:1px solid var(--border);text-align:start}th{color:var(--muted-foreground)}",
  ].join("");
  // The order matters: a policy in a meta tag governs only what follows it, and the state script
  // must have run before scripts in the content look for `riziroVisualization`.
  return [
    '<!doctype html><html><head><meta charset="utf-8">',
    `<meta http-equiv="Content-Security-Policy" content="${PAGE_POLICY}">`,
    `<script>${stateScript(state)}</script></head><body>`,
    content,
    `<style>:root{${themeDeclarations(themeFor(html, theme))};}${LAYOUT_RULES}${own}html,body{overflow:visible!important}</style>`,
    "</body></html>",
  ].join("");
}

/**
 * Renders to an SVG string without a DOM element, hence the nulls and `ssr`. The chart is disposed
 * of even when setting its option throws.
 */
async function drawChart(spec: ChartSpec, theme: VisualizationTheme, state: ViewState): Promise<string> {
  const { createChart } = await import("@riziro/shared/chart-library");
  const size = { width: WIDTH, height: chartHeight(spec) };
  const chart = createChart(null, null, { renderer: "svg", ssr: true, ...size });
  try {
    chart.setOption(chartSpecToChartOption(spec, chartThemeOf(theme, "system-ui, sans-serif"), state));
    return chart.renderToSVGString();
  } finally {
    chart.dispose();
  }
}

/** Not in groups: such a table is also copied into others. */
const withoutNoise = (value: unknown) => String(typeof value === "number" ? Number(value.toPrecision(15)) : value);

/**
 * Needs at least one row, since the first row's keys name the columns. Every row is read by those
 * names, which keeps cells under their heads whatever order its own keys have. A sum such as 0.1 +
 * 0.2 is printed as 0.3.
 */
function tableOf({ data }: ChartSpec): string {
  const names = Object.keys(data[0]!);
  const cells = (tag: string, values: readonly unknown[]) =>
    `<tr>${values.map((value) => `<${tag}>${asMarkup(withoutNoise(value))}</${tag}>`).join("")}</tr>`;
  const rows = data.map((row) =>
    cells(
      "td",
      names.map((name) => row[name]),
    ),
  );
  return `<table><thead>${cells("th", names)}</thead><tbody>${rows.join("")}</tbody></table>`;
}
