/** Work that an agent shares with three others: one asks, one takes its time, one is soon done. */
import type { Question } from "./question";
import type { ScriptStep } from "./script";

const presetReference = { presetId: "standard", presetScope: "builtin-meta" };
/**
 * A task's position here is also the number that `mark` takes, since the tasks are created in this
 * order.
 */
const PLAN = ["摸清要写什么", "分头写各章", "合成一份手册"];
const options = ["表格", "清单"].map((label) => ({ label, description: `用${label}列出每一步` }));
/**
 * `task` is also the phrase by which a worker is recognised in its own prompt, so each must be
 * distinct. In `steps`, the outer index is the number of tool results so far.
 */
const workers: { title: string; task: string; steps: ScriptStep[][] }[] = [
  {
    title: "写开户指南",
    task: "写一页开户指南，说明要带什么、分几步。",
    steps: [
      [
        {
          call: "AskUserQuestion",
          with: { questions: [{ question: "步骤用表格还是清单？", header: "形式", multiSelect: false, options }] },
        },
      ],
      [{ call: "Write", with: { file_path: "开户指南.md", content: "# 开户指南\n\n带上身份证，三步办完。\n" } }],
      [{ say: "开户指南写好了，在 `开户指南.md`，一共三步。" }],
    ],
  },
  {
    title: "核对全部费率",
    task: "逐条核对费率表，找出和去年不同的地方。",
    steps: [[{ say: "我逐条核对，要花些时间。" }, { waitMs: 120_000 }, { say: "核对完了，有两处不同。" }]],
  },
  {
    title: "整理常见问题",
    task: "把客服记录里最常见的问题整理成问答。",
    steps: [[{ waitMs: 3_000 }, { say: "整理出 12 个常见问题，其中 5 个和转账有关。" }]],
  },
];

const call = (name: string, input: object): ScriptStep => ({ call: `mcp__${name}`, with: input });

/** Undefined when the question belongs to another story. `words` are the person's own. */
export function nextSharedSteps({ text, results, allResults }: Question, words: string): ScriptStep[] | undefined {
  if (text.includes("你是 Riziro 协作 Agent")) {
    const worker = workers.find(({ task }) => text.includes(task));
    // When the results outnumber the steps, the last step is repeated.
    return worker?.steps[results.length] ?? worker?.steps.at(-1);
  }
  // Takes at most one id from each result, and only if `subject` follows it before the object
  // closes. Results without such a pair add nothing, so they do not shift the numbers that `mark`
  // uses.
  const ids = allResults.flatMap((result) => /"id\W+([\da-f-]{36})[^}]*subject/.exec(result)?.[1] ?? []);
  const mark = (task: number, status: string) => call("task-graph__riziro_task_update", { taskId: ids[task], status });
  if (text.includes("所有协作子会话均已结束")) {
    const steps: ScriptStep[][] = [
      [mark(1, "completed")],
      [mark(2, "completed")],
      [{ say: "手册合成好了。\n\n没有做完的一章我标了出来，需要时可以让原来的子会话接着做。" }],
    ];
    return steps[results.length] ?? steps.at(-1);
  }
  if (text.includes("协作子会话在等待回答")) {
    return [{ say: "「写开户指南」在问用表格还是清单。这要由你来定：点输入框上方的它就能回答。" }];
  }
  if (!words.includes("分头")) return undefined;
  if (results.length === 0) {
    return [{ say: "我先列个计划，再分头做。" }, call("task-graph__riziro_task_create", { subject: PLAN[0] })];
  }
  // The index is the number of results. The case of none is handled above, so place 0 is empty.
  // Place 3 makes two calls, which takes the count from 3 to 5, so place 4 is empty too and the
  // delegation stands at 5.
  const steps: ScriptStep[][] = [
    [],
    [call("task-graph__riziro_task_create", { subject: PLAN[1], dependsOn: ids.slice(0, 1) })],
    [call("task-graph__riziro_task_create", { subject: PLAN[2], dependsOn: ids.slice(1, 2) })],
    [mark(0, "completed"), mark(1, "in_progress")],
    [],
    [
      call("collaboration__delegate_agents", {
        items: workers.map(({ title, task }) => ({ title, task, presetReference })),
      }),
    ],
  ];
  return steps[results.length] ?? [{ say: "三章已经分头去写。有了结果我会接着做，你不用等。" }];
}
