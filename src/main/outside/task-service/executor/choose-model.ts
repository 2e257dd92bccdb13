/*
 * Settles the channel and the model for a task before anything is started. The checks go from the
 * channel to its runtime to its models, and the first that fails throws its own message.
 */
import { usableModels } from "@riziro/shared/providers";
import type { AgentRuntime } from "@riziro/shared/sessions";
import type { Channel } from "@riziro/shared/messages";

export type TaskChannel = Pick<Channel, "name" | "enabled" | "provider" | "agentRuntimes"> & {
  models: readonly { id: string; enabled: boolean }[];
};

interface Choice {
  channelId: string | undefined;
  modelId: string | undefined;
  runtime: AgentRuntime;
  findChannel(id: string): TaskChannel | undefined;
}

/** Throws with what the person can do about it. */
export function chooseModel({ channelId, modelId, runtime, findChannel }: Choice): {
  channelId: string;
  modelId: string;
} {
  if (!channelId) throw new Error("未配置模型渠道（settings.agentChannelId 为空），无法执行 Fabric 任务");
  const channel = findChannel(channelId);
  if (!channel) throw new Error(`Fabric 任务无法执行：渠道不存在（${channelId}）`);
  const problem = (text: string) => new Error(`Fabric 任务无法执行：渠道「${channel.name}」${text}`);
  const usable = usableModels(channel, runtime);
  if (!usable) {
    const advice = `请在该渠道设置中勾选 ${runtime}，或在设置中切换默认 Agent 内核`;
    throw problem(`未启用或未开放 ${runtime} 内核；${advice}`);
  }
  // A wish and not a demand: if "b" is asked for and only "a" and "c" are usable, the task runs
  // with "a". An empty list is left for the next check.
  const model = usable.find(({ id }) => id === modelId) ?? usable[0];
  if (!model) throw problem("没有启用的模型");
  return { channelId, modelId: model.id };
}
