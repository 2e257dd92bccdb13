/** What an agent does with the person's plans: it notes todos, and sets up a task that later runs by itself. */
import { writeTime } from "@riziro/shared/written-times";
import type { Question } from "./question";
import type { ScriptStep } from "./script";

const TASK = "数一数工作区里的文件";
const todo = (title: string, minutes: number) => ({
  call: "mcp__planning__create_todo",
  with: { title, dueAt: writeTime(Date.now() + minutes * 60_000) },
});

/** Undefined when the question belongs to another story. */
export function nextPlanningSteps({ results }: Question, words: string): ScriptStep[] | undefined {
  if (words.includes(TASK)) {
    if (results.length === 0) return [{ call: "Bash", with: { command: "ls | wc -l", description: "数文件" } }];
    return [{ say: `工作区里现在有 ${/\d+/.exec(results[0]!)?.[0] ?? 0} 个文件。` }];
  }
  if (!words.includes("规划")) return undefined;
  const replies: ScriptStep[][] = [
    [{ say: "我先记下三件待办。" }, todo("给客户回电话", 1), todo("交周报", 8 * 60), todo("订会议室", 24 * 60)],
    [
      { say: "再建一个定时任务。" },
      {
        call: "mcp__automation__create_automation",
        with: { name: "每日小结", prompt: TASK, scheduleType: "daily", timeOfDay: "09:00" },
      },
    ],
  ];
  return (
    replies[[0, 3].indexOf(results.length)] ?? [
      {
        say: "安排好了。\n\n- 三件待办在左侧的 **Todo** 里，第一件一分钟后会提醒你\n- 定时任务**每日小结**每天 09:00 运行，现在就可以打开它，点“立即运行”试一次",
      },
    ]
  );
}
