/*
 * Lets the chat model propose a switch to Agent mode: one object describes the tool to people,
 * another to the model, and a function turns the model's arguments into the result. Nothing is
 * switched here; the result is only text that the window can recognise.
 */
import type { ModelToolDefinition } from "@riziro/model-client";
import type { ChatToolMeta } from "@riziro/shared/messages";

/**
 * The appended prompt calls the tool `suggest_agent_mode`, so that name has to stay the same as in
 * the definition below.
 */
export const recommendationMeta: ChatToolMeta = {
  id: "agent-mode-recommend",
  name: "Agent 模式推荐",
  description: "智能识别适合 Agent 模式的任务，推荐用户切换",
  params: [
    { name: "reason", type: "string", description: "推荐理由", required: true },
    { name: "suggestedPrompt", type: "string", description: "建议的 Agent 初始提示词", required: true },
  ],
  icon: "Sparkles",
  category: "builtin",
  executorType: "builtin",
  systemPromptAppend: `<agent_mode_recommendation>
你现在不能改动用户电脑上的文件，也不能运行命令；Agent 模式可以。
- 只有任务缺了这些能力就做不成时，才调用 suggest_agent_mode，每轮最多一次。
- 推荐之后照常回答，把现在能帮上的部分做好。
- suggestedPrompt 要保留用户的目标和限制，不要许诺没有核实过的能力。
</agent_mode_recommendation>`,
};

export const recommendationDefinition: ModelToolDefinition = {
  name: "suggest_agent_mode",
  description:
    "Suggest Agent mode when the task needs what Chat cannot do: changing local files or running shell commands. The call only shows a suggestion and switches nothing. That a task is long, or about code or research, is no reason. Do not suggest it again after the user has declined.",
  parameters: {
    type: "object",
    properties: {
      reason: { type: "string", description: "How Agent mode helps with the user's goal" },
      suggestedPrompt: {
        type: "string",
        description: "The first prompt of the Agent session: the user's task, summed up",
      },
    },
    required: ["reason", "suggestedPrompt"],
  },
};

/** The window makes its banner of this. */
export function recommendAgentMode({ reason, suggestedPrompt }: Record<string, unknown>): string {
  // Arguments come from the model and may have any type. Empty strings are refused as well, but a
  // string of spaces passes.
  if ([reason, suggestedPrompt].some((text) => typeof text !== "string" || text === "")) {
    throw new Error("参数缺失: reason 和 suggestedPrompt 均为必填");
  }
  // `type` tells this result from others, so it must match what the window looks for.
  return JSON.stringify({ type: "agent_recommendation", reason, suggestedPrompt });
}
