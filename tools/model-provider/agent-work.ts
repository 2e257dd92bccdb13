/** A small piece of an agent's work that shows each way in which it turns to the person: question, plan, permission. */
import type { Question } from "./question";
import type { ScriptStep } from "./script";

/**
 * `slice(1)` drops the first expense on purpose: the check gets 12 + 58 = 70 where it expects 100,
 * and so the story has something to mend. The later Edit looks for "expenses.slice(1)" literally.
 */
const PROGRAM = `export function total(expenses) {
  return expenses.slice(1).reduce((sum, { amount }) => sum + amount, 0);
}
`;

/**
 * `nextWorkSteps` looks for "检查通过" and "检查未通过" in what this prints, so change the words in both
 * places. Neither contains the other.
 */
const CHECK = `import { total } from "./total.mjs";

const sum = total([{ amount: 30 }, { amount: 12 }, { amount: 58 }]);
console.log(sum === 100 ? "检查通过：合计 100 元" : \`检查未通过：应为 100 元，实际是 \${sum} 元\`);
process.exitCode = sum === 100 ? 0 : 1;
`;

const NEEDS = "# 记账小程序\n\n把每一笔支出加起来，得到合计。\n";

const PLAN =
  "## 记账小程序\n\n1. 在 `total.mjs` 里写出合计支出的函数\n2. 在 `check.mjs` 里用三笔账检查它\n3. 运行检查，有错就改，直到通过";

const options = [
  { label: "合计支出", description: "把每一笔账加起来" },
  { label: "你来决定", description: "选一个最简单的" },
];
const runCheck = { call: "Bash", with: { command: "node check.mjs", description: "运行检查" } };

/** One reply for each result that the tools have given so far. */
const planning: ScriptStep[][] = [
  [
    { say: "我来写一个记账小程序。动手之前先问你一件事。" },
    {
      call: "AskUserQuestion",
      with: { questions: [{ question: "先做哪个功能？", header: "功能", multiSelect: false, options }] },
    },
  ],
  [
    { say: "好，就从合计支出做起。我先把需求记下来。" },
    { call: "Write", with: { file_path: "需求.md", content: NEEDS } },
  ],
  [{ say: "接下来拟个计划。" }, { call: "EnterPlanMode", with: {} }],
  [{ call: "Bash", with: { command: "ls -a", description: "看看工作区里有什么" } }],
  [{ call: "ExitPlanMode", with: { plan: PLAN } }],
  [{ say: "收到，我补充了一步。" }, { call: "ExitPlanMode", with: { plan: `${PLAN}\n4. 最后说明改了什么` } }],
];

/**
 * Indexed by the results since the plan was approved. Each reply makes one call, so that one
 * result leads to the next reply.
 */
const working: ScriptStep[][] = [
  [{ call: "Write", with: { file_path: "total.mjs", content: PROGRAM } }],
  [{ call: "Write", with: { file_path: "check.mjs", content: CHECK } }],
  [runCheck],
  [
    { say: "少算了 30 元：`slice(1)` 把第一笔账漏掉了。" },
    { call: "Edit", with: { file_path: "total.mjs", old_string: "expenses.slice(1)", new_string: "expenses" } },
  ],
  [runCheck],
];

const DONE =
  "做好了。\n\n- `total.mjs` 合计所有支出\n- `check.mjs` 用三笔账检查它，现在**通过**\n\n第一次检查时漏算了第一笔账，已经改正。";
const GIVEN_UP = "有一步没能进行，我就停在这里。新建一个会话，可以从头再看一遍。";

export const AGENT_INTRODUCTION = `你好！我是运行在这台电脑上的演示模型，不需要密钥，也不会把任何内容发到网上。

发送 **演示**，我会在工作区里写一个小程序：先提问，再交一份计划，运行命令之前请你批准。

发送 **后台**，我会列一份任务清单，在后台启动一个服务和一次构建，等构建结束再向你报告。

发送 **分头**，我会把一本手册分给三个子会话去写，其中一个有事要问你。

发送 **规划**，我会记下几件待办，再建立一个定时任务。

发送 **购物**，我会用浏览器去这台电脑上的一家茶铺买茶，付款前请你确认。

发送 **图表**，我会画一张图，再做一张可以点的图解；说“换成柱状图”，我就改它。

发送 **/goal 写一份初稿**，我会一轮接一轮地写，中途有一处要问你。

发送 **出错**、**中断** 或 **沉默**，可以看到模型服务遇到问题时的样子。`;

/**
 * Keeps no state: the place in the story follows from the results alone. Until one says that plan
 * mode was left, their number picks the planning reply. A plan sent back is the fifth result, so
 * the sixth reply hands in the plan with a fourth step; if that is refused too, the story ends.
 */
export function nextWorkSteps({ results }: Question): ScriptStep[] {
  const approval = results.findIndex((result) => result.includes("已退出计划模式"));
  if (approval < 0) return planning[results.length] ?? [{ say: GIVEN_UP }];
  const since = results.slice(approval + 1);
  // The results come in the order write, write, check, edit, check.
  const [, , firstCheck, , secondCheck] = since;
  // Undefined means that the check has not run yet, and the story goes on. Only a result without
  // the expected failure ends it, for then there is nothing to mend.
  if (firstCheck?.includes("检查未通过") === false) return [{ say: GIVEN_UP }];
  return working[since.length] ?? [{ say: secondCheck?.includes("检查通过") ? DONE : GIVEN_UP }];
}
