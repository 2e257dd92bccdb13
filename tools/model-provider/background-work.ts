/** Work that outlasts a reply: a task list, a server that stays, and a build whose end wakes the agent. */
import type { Question } from "./question";
import type { ScriptStep } from "./script";

const SERVER = `import { createServer } from "node:http";

const server = createServer((request, response) => {
  console.log(request.method, request.url);
  response.setHeader("content-type", "text/html; charset=utf-8");
  response.end("<h1>记账小站</h1>");
});
server.listen(0, "127.0.0.1", () => console.log(\`预览地址：http://127.0.0.1:\${server.address().port}\`));
`;

const BUILD = `import { setTimeout as wait } from "node:timers/promises";

for (let page = 1; page <= 30; page++) {
  await wait(1000);
  console.log(\`[\${page}/30] 已生成第 \${page} 页\`);
}
`;

const BUILD_NAME = "构建记账小站";
const TASKS = [
  { subject: "写好预览服务和构建脚本", activeForm: "正在写脚本" },
  { subject: "启动预览服务", activeForm: "正在启动预览服务" },
  { subject: "构建全部页面", activeForm: "正在构建页面" },
];

const WAITING =
  "预览服务已经启动，构建大约要半分钟，结束时我会自己醒来。\n\n它们都列在输入框上方，可以查看输出，也可以停止。等的时候，你照样可以给我发消息。";
const GIVEN_UP = "有一步没能进行，我就停在这里。发送 **后台** 可以再来一遍。";
const DONE =
  "构建完成，30 个页面都已生成。\n\n预览服务不会自己结束。不用了就在输入框上方停止它；退出 Riziro 时它也会一起结束。";

/** Undefined when the question belongs to another story. `words` are the person's own. */
export function nextBackgroundSteps({ text, results, allResults }: Question, words: string): ScriptStep[] | undefined {
  // The session may have had a list before, so the numbers are read from the answers: each runtime has its own form.
  const created = allResults.flatMap((result) => /Task #(\d+) created|"id\W+(\d+)[^}]*"pending/.exec(result) ?? []);
  const ids = created.filter((part) => /^\d+$/.test(part)).slice(-TASKS.length);
  const mark = (task: number, status: string) => ({ call: "TaskUpdate", with: { taskId: ids[task], status } });

  // The end of a task comes in the person's place, with its output last.
  if (words === "</task_output>") {
    if (!text.includes(`（${BUILD_NAME}）已完成`)) return [{ say: GIVEN_UP }];
    return results.length === 0 ? [mark(2, "completed")] : [{ say: DONE }];
  }
  if (!words.includes("后台")) return undefined;

  const replies: ScriptStep[][] = [
    [
      { say: "我来搭一个记账小站，分三步。" },
      ...TASKS.map((task) => ({ call: "TaskCreate", with: { ...task, description: task.subject } })),
    ],
    [
      mark(0, "in_progress"),
      { call: "Write", with: { file_path: "server.mjs", content: SERVER } },
      { call: "Write", with: { file_path: "build.mjs", content: BUILD } },
    ],
    [
      mark(0, "completed"),
      mark(1, "in_progress"),
      {
        call: "Bash",
        with: { command: "node server.mjs", description: "预览服务", run_in_background: true, keeps_running: true },
      },
    ],
    [
      mark(1, "completed"),
      mark(2, "in_progress"),
      { call: "Bash", with: { command: "node build.mjs", description: BUILD_NAME, run_in_background: true } },
    ],
  ];
  // Each of these replies makes three calls.
  const done = results.length / 3;
  const haveStarted = results.filter((result) => result.includes("已在后台启动")).length === Math.max(done - 2, 0);
  if (!haveStarted) return [{ say: GIVEN_UP }];
  return replies[done] ?? [{ say: WAITING }];
}
