// Tools that steer the conversation. Asking and approving happen in the permission callback, before any of them runs.
import { isRecord } from "@riziro/shared";
import * as z from "zod";
import { defineTool, textResult, type PiTool } from "./definition";

const question = z.object({
  question: z.string().min(1).describe("The whole question, in the user's language"),
  header: z.string().optional().describe("A label of a few characters"),
  options: z
    .array(z.object({ label: z.string().min(1), description: z.string().optional() }))
    .optional()
    .describe("Two to four choices, the recommended one first. The user can always type another answer"),
  multiSelect: z.boolean().optional().describe("Whether several choices may be taken together"),
});

export function createConversationTools({ requestCompaction }: { requestCompaction(): void }): PiTool[] {
  return [
    defineTool({
      name: "AskUserQuestion",
      description:
        "Ask the user up to four questions and wait for the answers. Use it for a decision that is theirs and that " +
        "you cannot find out yourself. Call it alone, without other tools in the same response.",
      input: z.object({ questions: z.array(question).min(1) }),
      run({ questions }, { approvedInput }) {
        const answers = isRecord(approvedInput["answers"]) ? approvedInput["answers"] : {};
        const lines = Object.entries(answers).map(([asked, answer]) => `- ${asked}\n  ${String(answer)}`);
        const text = lines.length > 0 ? `用户的回答：\n${lines.join("\n")}` : "用户没有作答。";
        return textResult(text, { questions, answers });
      },
    }),
    defineTool({
      name: "EnterPlanMode",
      description:
        "Switch to plan mode, in which you only read and investigate. Use it before large or ambiguous work whose " +
        "approach the user should agree to first.",
      input: z.object({}),
      run: () => textResult("已进入计划模式。现在只做只读的调研；计划完整后调用 ExitPlanMode 提交给用户审批。"),
    }),
    defineTool({
      name: "ExitPlanMode",
      description:
        "Submit your finished plan and wait for the user's decision. If they approve, plan mode ends and you carry " +
        "the plan out; otherwise revise it by their feedback and submit it again.",
      input: z.object({
        plan: z.string().optional().describe("The whole plan in Markdown, as the user will read it"),
        allowedPrompts: z
          .array(z.object({ tool: z.string(), prompt: z.string() }))
          .optional()
          .describe('Kinds of action that the plan needs, such as {tool: "Bash", prompt: "运行测试"}'),
      }),
      run: ({ plan }) => textResult("计划已获批准，已退出计划模式。请按计划开始执行。", { plan }),
    }),
    defineTool({
      name: "CompactContext",
      description:
        "Replace the older part of this conversation with a summary, then go on with the task. Use it between two " +
        "stages of long work, after saving what must not be lost. Call it alone, without other tools.",
      input: z.object({}),
      run() {
        requestCompaction();
        return { ...textResult("即将压缩上下文，完成后会自动继续当前任务。"), terminate: true };
      },
    }),
  ];
}

/** Why a call may not run together with the others of its response, if it may not. */
export function batchObjection(name: string, batch: readonly string[]): string | undefined {
  if (name === "CompactContext" && batch.length > 1) {
    return "CompactContext 必须单独调用。请先完成当前工具批次，在下一回合仅调用 CompactContext。";
  }
  // The question is asked; what was planned without its answer is not done.
  if (name !== "AskUserQuestion" && batch.includes("AskUserQuestion")) {
    return "AskUserQuestion 会暂停 Agent，不能与其他工具在同一批次执行。请在收到用户回答后再调用后续工具。";
  }
  return undefined;
}
