/** How an agent answers with a chart and a page of its own making, and changes the chart when asked. */
import { readFileSync } from "node:fs";
import path from "node:path";
import type { Question } from "./question";
import type { ScriptStep } from "./script";

/**
 * The chart's title rests on these numbers: in "十一月" 华南 has 41.9 million against 41.7 for 华东, for
 * the first time.
 */
const sales = [
  ["七月", 32_400_000, 28_100_000],
  ["八月", 36_500_000, 29_600_000],
  ["九月", 40_200_000, 33_800_000],
  ["十月", 38_900_000, 37_200_000],
  ["十一月", 41_700_000, 41_900_000],
  ["十二月", 45_300_000, 46_800_000],
].map(([month, east, south]) => ({ 月份: month, 华东: east, 华南: south }));

const show = (input: object): ScriptStep => ({ call: "present_visualization", with: input });
/**
 * `update` is spread last, so it can add the id and revision of a drawn chart, which turns a new
 * chart into a change.
 */
const chart = (chartType: "line" | "bar", update = {}) =>
  show({
    title: "华南区在十一月追上了华东区",
    summary: "示例数据：两个大区每月的签约额。",
    chart: {
      chartType,
      xKey: "月份",
      series: ["华东", "华南"].map((dataKey) => ({ dataKey, valueSuffix: " 元" })),
      data: sales,
    },
    ...update,
  });

const PAGE = "日报.html";
/**
 * Read only when its reply is due, so a missing template fails there and not on import.
 */
const page = () =>
  readFileSync(
    path.join(import.meta.dirname, "../../shipped/default-skills/present-visualization/templates/structure.html"),
    "utf8",
  );

/** A reply for each result that the tools have given so far. */
const steps: (() => ScriptStep[])[] = [
  () => [{ say: "先看数字。" }, chart("line")],
  () => [
    { say: "这些数字是怎么来的，我做一张可以点的图。" },
    { call: "Write", with: { file_path: PAGE, content: page() } },
  ],
  () => [
    show({
      filePath: PAGE,
      title: "订单数据怎么变成日报",
      summary: "三个步骤，点一个看说明。",
      objects: [
        { id: "collect", label: "采集" },
        { id: "clean", label: "清洗", text: "清洗：按订单号去重，补全缺少的地区。" },
        { id: "report", label: "出表" },
      ],
    }),
  ],
];

/**
 * "柱状图" is tested first, so a message that also says "图表" changes the chart and does not start the
 * story again.
 */
export function nextDrawingSteps({ results, allResults }: Question, text: string): ScriptStep[] | undefined {
  if (/柱状图/.test(text)) {
    // The latest chart counts, so that a second change builds on the newest revision.
    const drawn = allResults.findLast((result) => result.includes("chartType")) ?? "";
    // The backslashes are optional because the result may be JSON inside a JSON string. Both
    // `"revision": 2` and `\"revision\":\"2\"` give "2".
    const valueOf = (name: string) => new RegExp(`\\\\?"${name}\\\\?": *\\\\?"([\\w-]+)`).exec(drawn)?.[1];
    const [visualizationId, baseRevision] = [valueOf("id"), valueOf("revision")];
    if (!visualizationId) return [{ say: "还没有图可以换。先发送 **图表**。" }];
    return results.length === 0 ? [chart("bar", { visualizationId, baseRevision })] : [{ say: "换好了。" }];
  }
  if (!/图表/.test(text)) return undefined;
  // After three results no step is left, and the closing words follow.
  return (
    steps[results.length]?.() ?? [
      { say: "华南区涨得更快。点图里的一根柱子、一个步骤，就能引用它接着问；说“换成柱状图”，我就改上面那张。" },
    ]
  );
}
