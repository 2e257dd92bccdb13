/** A goal that takes four turns: in the second the agent needs the person, and in the last it has a proof. */
import type { Question } from "./question";
import type { ScriptStep } from "./script";

const REPORT = "mcp__goal__update_goal";
const report = (status: string, summary: string, evidence: string[] = []): ScriptStep => ({
  call: REPORT,
  with: { status, summary, evidence },
});
const write = (content: string): ScriptStep => ({ call: "Write", with: { file_path: "初稿.md", content } });
const check = { call: "Bash", with: { command: "wc -l 初稿.md", description: "数一数初稿的行数" } };

/** By turn, one reply for each result that the tools have given in it. */
const turns: ScriptStep[][][] = [
  [
    [{ say: "先写个开头。" }, write("# 初稿\n\n这是开头。\n")],
    [report("continue", "写好了开头。下一步写正文，写之前要确认读者是谁。")],
    [{ say: "开头写好了，在 `初稿.md`。" }],
  ],
  [[report("blocked", "正文写给谁看？发一条消息告诉我，我就接着写。")], [{ say: "我需要知道读者是谁。" }]],
  [
    [write("# 初稿\n\n这是开头。\n\n这是正文。\n")],
    [report("continue", "正文写完了。下一步核对全文。")],
    [{ say: "正文也写好了。" }],
  ],
  [[check], [report("complete", "初稿写完并核对过了。", ["初稿.md 有开头和正文，共 5 行"])], [{ say: "全部写完了。" }]],
];

/** Undefined outside the turns of a goal. */
export function nextGoalSteps({ text, results }: Question): ScriptStep[] | undefined {
  // The tool for its report is there in every turn.
  const turn = Number(/你正在持续推进一个目标，这是第 (\d+) 轮/.exec(text)?.[1]);
  if (!turn) return undefined;
  const replies = turns[Math.min(turn, turns.length) - 1]!;
  return replies[results.length] ?? replies.at(-1);
}
