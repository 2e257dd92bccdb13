/*
 * Turns what an agent hands in into checked fields that a store can save as a chart or as a page.
 * `readInput` first checks everything that needs no file, then reads the page, adds a charset
 * where none is mentioned, and has `checkPage` parse the result. A chart takes a shorter path: its
 * page is the empty string, and its objects are made from its rows. Whether the named
 * visualization exists, and whether its base revision is still the current one, is not looked at
 * here.
 */
import { randomUUID } from "node:crypto";
import { categoryOf, type ChartSpec } from "@riziro/shared/charts";
import type { VisualizationObject, VisualizationRecord } from "@riziro/shared/messages";
import { validateChartSpec } from "../checks/chart";
import { optionalText, refuse, requiredText } from "../checks/fields";
import { validateVisualizationObjects } from "../checks/objects";
import { checkedId, checkedKind, checkedRevision, MOST_SOURCE_TEXT, summaryOf, titleOf } from "./record";

/** What an agent hands in: a chart, or a page that it has written. */
export interface VisualizationInput {
  filePath?: string | undefined;
  format?: unknown;
  chart?: unknown;
  title?: unknown;
  summary?: unknown;
  kind?: unknown;
  objects?: unknown;
  visualizationId?: string | undefined;
  baseRevision?: string | undefined;
  sourceMessageId?: string | undefined;
  sourceText?: string | undefined;
}

/** Without a `baseRevision` it is a new one. */
export async function readInput(input: VisualizationInput, readPage: (path: string) => Promise<string>) {
  const title = titleOf(input.title);
  const summary = summaryOf(input.summary);
  const chart = input.chart === undefined ? undefined : validateChartSpec(input.chart);
  // Both sides are true when neither is given and both are false when both are given, so equality
  // refuses either case and exactly one source gets through.
  if ((chart === undefined) === (input.filePath === undefined)) refuse("必须且只能提供 chart 或 filePath");
  // Even an empty `objects` list is refused beside a chart, because the test is for presence and
  // not for content.
  if (chart && (input.format !== undefined || input.objects !== undefined)) {
    refuse("原生图表的格式与对象由宿主生成");
  }
  // The default stands in for undefined alone; a null goes on to the next line and is refused
  // there.
  const { format: wanted = "html" } = input;
  if (wanted !== "html" && wanted !== "fragment") refuse("可视化输入格式无效");
  const format = chart ? "chart" : wanted;
  const kind = input.kind === undefined ? (chart ? "data" : "explanation") : checkedKind(input.kind);
  const objects = validateVisualizationObjects(chart ? objectsOf(chart) : input.objects);
  const sourceMessageId = optionalText(input.sourceMessageId, 256, "sourceMessageId");
  const sourceText = optionalText(input.sourceText, MOST_SOURCE_TEXT, "来源文本");
  const { visualizationId, baseRevision } = input;
  if ((visualizationId === undefined) !== (baseRevision === undefined)) {
    refuse("更新可视化必须同时提供 visualizationId 和 baseRevision");
  }
  // An id from outside has to match the pattern before anything uses it, while a new visualization
  // gets a random one.
  const id = visualizationId === undefined ? randomUUID() : checkedId(visualizationId);
  if (baseRevision !== undefined) checkedRevision(baseRevision);
  // The charset is added before the check, so the page that is checked is the very one that is
  // returned.
  const html = chart ? "" : withCharset(await readPage(requiredText(input.filePath, 4096, "文件路径")));
  if (!chart) await checkPage(html, format);
  return { id, baseRevision, html, sourceMessageId, sourceText, title, kind, format, chart, summary, objects };
}

/**
 * Any format other than "fragment", also an absent one, is held to the rules of a whole page.
 */
export async function checkPage(html: string, format: VisualizationRecord["format"]): Promise<void> {
  // The parser is large, and the host starts without it.
  const { checkVisualizationFragment, checkVisualizationHtml } = await import("../checks/html");
  if (format === "fragment") checkVisualizationFragment(html);
  else checkVisualizationHtml(html);
}

/** What an old editor has saved without one would be read in the system's own. */
const withCharset = (html: string) => (/charset/i.test(html) ? html : `<meta charset="UTF-8">\n${html}`);

/** Each row can be pointed at, and says in words what it holds. */
const objectsOf = (chart: ChartSpec): VisualizationObject[] =>
  chart.data.map((row, index) => ({
    id: `row-${index}`,
    label: (categoryOf({ xKey: chart.nameKey ?? chart.xKey }, row).trim() || `第 ${index + 1} 项`).slice(0, 200),
    text: Object.entries(row)
      .map(([name, value]) => `${name}: ${value}`)
      .join("；")
      .slice(0, 2000),
  }));
