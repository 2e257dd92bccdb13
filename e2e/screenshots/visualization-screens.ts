/*
 * Describes two pictures of an agent's answer, one with charts and one with interactive pages. The
 * data objects become the input of present_visualization calls, which are scripted as the agent's
 * first reply, with a closing sentence as the second. The HTML templates are read from the shipped
 * skill when the module loads and placed in the agent's files, where the page calls refer to them
 * by name.
 */
import { readFileSync } from "node:fs";
import path from "node:path";
import { projectFolder } from "../../tools/setup/project.mjs";
import { askAgent, reply } from "../frame/agent";
import type { Screen } from "./screen";

/**
 * Reads synchronously while the module loads, so a renamed template fails at once for the whole
 * list and not only in one screen.
 */
const template = (name: string) =>
  readFileSync(path.join(projectFolder, "shipped/default-skills/present-visualization/templates", name), "utf8");

const months = ["七月", "八月", "九月", "十月", "十一月", "十二月"];
/**
 * The keys of a row have to equal xKey and the dataKeys, or a line has no values. September has
 * index 2 and gets 320 + 42 = 362, 280 + 58 = 338 and 40 + 36 = 76.
 */
const regions = {
  title: "华东区连续三个月领先，华南区在十一月追平，西北区的增长最快但基数最小",
  summary: "按月统计的签约额（万元），来自 sales.xlsx 的“签约”表，已剔除 2 笔退单。",
  chart: {
    chartType: "line",
    xKey: "月份",
    series: ["华东", "华南", "西北"].map((dataKey) => ({ dataKey, valueSuffix: " 万元" })),
    data: months.map((month, index) => ({
      月份: month,
      华东: 320 + index * 21,
      华南: 280 + index * 29,
      西北: 40 + index * index * 9,
    })),
  },
};
/**
 * The pairs are turned into rows keyed by "渠道" and "新客", the names that the axis and the series
 * ask for.
 */
const channels = {
  title: "线下门店贡献了近一半的新客",
  summary: "2024 年全年，按首次下单的渠道统计。",
  chart: {
    chartType: "bar",
    layout: "vertical",
    xKey: "渠道",
    series: [{ dataKey: "新客", valueSuffix: " 人" }],
    data: [
      ["线下门店（含商场快闪店与社区体验中心）", 4210],
      ["微信小程序", 2380],
      ["短视频平台的直播间与橱窗", 1640],
      ["老客户推荐", 820],
      ["搜索引擎", 310],
    ].map(([name, count]) => ({ 渠道: name, 新客: count })),
  },
};
const share = {
  title: "预算主要花在人力上",
  summary: "第四季度的预算，单位万元。",
  chart: {
    chartType: "pie",
    nameKey: "用途",
    valueKey: "金额",
    series: [{ dataKey: "金额", valueSuffix: " 万元" }],
    data: Object.entries({ 人力: 320, 场地: 110, 推广: 95, 其他: 40 }).map(([name, sum]) => ({
      用途: name,
      金额: sum,
    })),
  },
};
/**
 * Builds one tool call, not a Playwright page; the show functions below call their page "window"
 * to keep the two apart. The filePath has to be a key of files.
 */
const page = (filePath: string, title: string, objects: object[] = []) => ({
  call: "present_visualization",
  with: { filePath, format: "fragment", title, summary: `${title}，点一个部分看说明。`, objects },
});
const chartCall = (input: object) => ({ call: "present_visualization", with: input });
/**
 * The ids tie these entries to the parts of the structure template. Only "清洗" has a text, and it
 * is the part the screen clicks.
 */
const objects = [
  { id: "collect", label: "采集" },
  { id: "clean", label: "清洗", text: "清洗：按订单号去重；缺少地区的订单用收货地址补全。" },
  { id: "report", label: "出表" },
];
const files = { "structure.html": template("structure.html"), "explore.html": template("explore.html") };

export const visualizationScreens: Screen[] = [
  {
    name: "visualizations-charts",
    agent: { files },
    replies: [
      reply(chartCall(regions), chartCall(share)),
      reply({ say: "华东区一直领先，但差距在缩小；西北区涨得最快。" }),
    ],
    show: async (window) => {
      await askAgent(window, "把各区的签约额画成图");
      // The reply holds two charts, and the first canvas is enough to show that drawing has begun.
      await window.locator("canvas").first().waitFor();
    },
  },
  {
    name: "visualizations-pages",
    agent: { files },
    replies: [
      reply(
        chartCall(channels),
        page("structure.html", "订单数据怎么变成日报", objects),
        page("explore.html", "涨价多少最划算"),
      ),
      reply({ say: "数据要经过三步，价格那张图可以自己拖一拖。" }),
    ],
    async show(window) {
      await askAgent(window, "讲讲日报是怎么来的");
      // Two pages are embedded; the first frame is expected to be the structure page, whose call
      // comes before the other.
      await window.frameLocator("iframe").first().getByRole("button", { name: /清洗/ }).click();
      // Searched for outside the frame, so it proves that the click inside was reported to the app
      // around it.
      await window.getByText("已选中：清洗").waitFor();
    },
  },
];
