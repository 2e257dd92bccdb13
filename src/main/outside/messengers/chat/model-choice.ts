/** With which channel and model a chat's turns run. What the person prefers counts as far as the engine can use it. */
import { usableModels } from "@riziro/shared/providers";
import { agentRuntimeLabel, type AgentRuntime } from "@riziro/shared/sessions";
import type { BotChannel } from "../ports";

interface ChannelChoice {
  channel: BotChannel;
  /** Another one than was asked for. */
  fellBack: boolean;
}

export function createModelChoice(channels: readonly BotChannel[]) {
  /** In the order of the person's list, which is how a chat counts them. */
  const channelsFor = (runtime: AgentRuntime) => channels.filter((channel) => usableModels(channel, runtime)?.length);
  return {
    channelsFor,
    enabledModels,
    pick(channelId: string, runtime: AgentRuntime): ChannelChoice | undefined {
      const usable = channelsFor(runtime);
      const wanted = usable.find(({ id }) => id === channelId);
      const channel = wanted ?? usable[0];
      return channel && { channel, fellBack: !wanted };
    },
    modelOn({ channel, fellBack }: ChannelChoice, preferredId: string | undefined): string {
      const models = enabledModels(channel);
      return (models.find(({ id }) => !fellBack && id === preferredId) ?? models[0]!).id;
    },
    describe(channelId: string, modelId: string | undefined) {
      const channel = channels.find(({ id }) => id === channelId);
      const model = channel?.models.find(({ id }) => id === modelId);
      return {
        channelName: channel?.name ?? "未知渠道",
        modelName: model?.name ?? modelId ?? "未知模型",
        valid: channel?.enabled === true && model?.enabled === true,
      };
    },
  };
}

const enabledModels = ({ models }: BotChannel) => models.filter(({ enabled }) => enabled);

export const noticeOfFallback = (runtime: AgentRuntime) =>
  `⚠️ 默认渠道未启用 ${agentRuntimeLabel(runtime)} 内核，已自动改用其它可用渠道。可用 /model 重新选择。`;

/** What was said in a session was for the provider that the person has chosen for it. */
export const noticeOfLostChannel = (runtime: AgentRuntime) =>
  `⚠️ 这个会话选用的渠道已停用、已删除，或未启用 ${agentRuntimeLabel(runtime)} 内核，对话不会自动发给其它渠道。可用 /model 选择另一个渠道。`;
