import * as z from "zod";
import type { AgentTool } from "../contract";

/**
 * The model's way into and out of plan mode, on every runtime. The host changes the mode when it allows the call, so
 * all that is left to the tool is to tell the model.
 */
export const PLAN_TOOLS = [
  {
    name: "EnterPlanMode",
    description:
      "Switch to plan mode, in which you only read and investigate. Use it before large or ambiguous work whose " +
      "approach the user should agree to first.",
    input: z.object({}),
    answer: "已进入计划模式。现在只做只读的调研；计划完整后调用 ExitPlanMode 提交。",
  },
  {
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
    // Where nothing is asked, nobody has approved it.
    answer: "已退出计划模式，现在可以按计划执行。",
  },
] satisfies (Pick<AgentTool, "name" | "description" | "input"> & { answer: string })[];
