/*
 * Builds one picture of a finished agent task: a question about sales, a chart in the conversation
 * and the written report opened beside it. The table, the chart and the percentages are derived
 * from the same regions object, and the agent's turns are scripted, so the figures do not come
 * from the CSV file. The show function names the session, asks the question and opens the report.
 */
import { askAgent, reply, sessionInFront } from "../frame/agent";
import { storedSessionFiles } from "../frame/stored-sessions";
import type { Screen } from "./screen";

/**
 * Pairs of second and third quarter, in units of 万.
 */
const regions = { 华东: [650, 533], 华南: [480, 495], 华北: [370, 368] };
/**
 * Rounds to whole percent and writes a plus sign for growth; a change that rounds to zero has no
 * sign.
 */
const percent = new Intl.NumberFormat("zh-CN", { style: "percent", signDisplay: "exceptZero" });
/**
 * For 华东, 533 / 650 - 1 is -0.18 and gives -18%. For 华南, 495 / 480 - 1 is about 0.031 and gives
 * +3%.
 */
const change = ([before, after]: readonly number[]) => percent.format(after! / before! - 1);
/**
 * Joining with the unit puts it behind the first number, and the template adds it behind the
 * second: "| 华东 | 650 万 | 533 万 | -18% |".
 */
const table = [
  "| 区域 | 二季度 | 三季度 | 变化 |",
  "| --- | ---: | ---: | ---: |",
  ...Object.entries(regions).map(([name, sales]) => `| ${name} | ${sales.join(" 万 | ")} 万 | ${change(sales)} |`),
].join("\n");
/**
 * The total in the first sentence is written by hand. It is 533 + 495 + 368 = 1396 against 1500
 * before, which is 7% less, so it has to be changed along with regions.
 */
const report = `# 三季度销售分析

三季度销售额 1,396 万元，比二季度少 7%。**下滑全部来自华东。**

${table}

## 原因

华东仓库 8 月有 11 天缺货，正好赶上换季促销。缺货的 4 款商品占华东销售额的三成。

## 建议

1. 把华东的安全库存从 7 天提高到 12 天
2. 促销前两周核对一次在途订单
3. 九月的缺货名单每周一早上更新
`;
const chart = {
  title: "只有华东在下滑",
  summary: "各区域的销售额，来自 销售明细.csv。",
  chart: {
    chartType: "bar",
    xKey: "区域",
    series: ["二季度", "三季度"].map((dataKey) => ({ dataKey, valueSuffix: " 万元" })),
    data: Object.entries(regions).map(([name, [before, after]]) => ({ 区域: name, 二季度: before, 三季度: after })),
  },
};

/** A finished piece of work with its result beside it: the picture of the README. */
export const workScreens: Screen[] = [
  {
    name: "work",
    agent: {
      files: { "销售明细.csv": "区域,季度,销售额\n" },
      homeFiles: storedSessionFiles([
        { title: "整理九月的报销单据" },
        { title: "会员日活动方案", hoursAgo: 3 },
        { title: "核对供应商合同", hoursAgo: 20 },
        { title: "官网商品图批量压缩", hoursAgo: 28 },
        { title: "门店排班表", hoursAgo: 50 },
      ]),
    },
    replies: [
      reply({ say: "我先看明细，再按区域对比两个季度。" }, { call: "Read", with: { file_path: "销售明细.csv" } }),
      reply({ call: "present_visualization", with: chart }),
      reply({ call: "Write", with: { file_path: "三季度分析.md", content: report } }),
      reply({
        say: "下滑全部来自**华东**：8 月有 11 天缺货，其他区域基本持平。报告在 `三季度分析.md`，附了三条建议。",
      }),
    ],
    async show(page) {
      // The session in front is the one that gets the question, so its id is taken before anything
      // else is opened.
      const id = await sessionInFront(page);
      await page.evaluate((id) => window.desktopAPI.updateAgentSessionTitle(id, "三季度销售分析"), id);
      await askAgent(page, "三季度销售为什么下滑？看看 @销售明细.csv，写成报告");
      await page.locator("canvas").first().waitFor();
      // The file name can appear on several buttons, and the last one is taken.
      await page
        .getByRole("button", { name: /三季度分析\.md/ })
        .last()
        .click();
      // A heading in the report's Markdown, so its role shows that the file is open and rendered.
      await page.getByRole("heading", { name: "建议" }).waitFor();
    },
  },
];
