// Tools that steer the conversation. Asking and approving happen in the permission callback, before any of them runs.
import { PLAN_TOOLS } from "@riziro/agent-core/plan-tools";
import { isRecord } from "@riziro/shared";
import * as z from "zod";
import { defineTool, textResult, type PiTool } from "./definition";

/**
 * The number of choices is only advice to the model, given in the description. Enforced are a
 * question and labels that are not empty, and below at least one question.
 */
const question = z.object({
  question: z.string().min(1).describe("The whole question, in the user's language"),
  header: z.string().optional().describe("A label of a few characters"),
  options: z
    .array(z.object({ label: z.string().min(1), description: z.string().optional() }))
    .optional()
    .describe("Two to four choices, the recommended one first. The user can always type another answer"),
  multiSelect: z.boolean().optional().describe("Whether several choices may be taken together"),
});
const questionsInput = z.object({ questions: z.array(question).min(1) });
const noInput = z.object({});

/**
 * The plan tools do no work of their own: each returns its fixed answer, with its input as the
 * details.
 */
export function createConversationTools({ requestCompaction }: { requestCompaction(): void }): PiTool[] {
  return [
    defineTool({
      name: "AskUserQuestion",
      description:
        "Ask the user up to four questions and wait for the answers. Use it for a decision that is theirs and that " +
        "you cannot find out yourself. Call it alone, without other tools in the same response.",
      input: questionsInput,
      run({ questions }, { approvedInput }) {
        // Read from the approved input, not the parsed one: the schema does not know `answers`,
        // and zod drops unknown keys. Anything but a record counts as no answer.
        const answers = isRecord(approvedInput["answers"]) ? approvedInput["answers"] : {};
        const lines = Object.entries(answers).map(([asked, answer]) => `- ${asked}\n  ${String(answer)}`);
        const text = lines.length > 0 ? `用户的回答：\n${lines.join("\n")}` : "用户没有作答。";
        return textResult(text, { questions, answers });
      },
    }),
    ...PLAN_TOOLS.map(({ answer, ...tool }) => defineTool({ ...tool, run: (input) => textResult(answer, input) })),
    defineTool({
      name: "CompactContext",
      description:
        "Replace the older part of this conversation with a summary, then go on with the task. Use it between two " +
        "stages of long work, after saving what must not be lost. Call it alone, without other tools.",
      input: noInput,
      run() {
        // This only leaves a request, which the turn loop heeds once the running prompt has
        // returned. `terminate` is there so that the prompt ends with this result and does not go
        // on to another reply.
        requestCompaction();
        return { ...textResult("即将压缩上下文，完成后会自动继续当前任务。"), terminate: true };
      },
    }),
  ];
}

/** Why a call may not run together with the others of its response, if it may not. */
export function batchObjection(name: string, batch: readonly string[]): string | undefined {
  // The batch includes the call itself, hence more than one. Of "CompactContext" and "read" only
  // the first is refused here; "read" may run.
  if (name === "CompactContext" && batch.length > 1) {
    return "CompactContext 必须单独调用。请先完成当前工具批次，在下一回合仅调用 CompactContext。";
  }
  // The question is asked; what was planned without its answer is not done.
  if (name !== "AskUserQuestion" && batch.includes("AskUserQuestion")) {
    return "AskUserQuestion 会暂停 Agent，不能与其他工具在同一批次执行。请在收到用户回答后再调用后续工具。";
  }
  return undefined;
}
