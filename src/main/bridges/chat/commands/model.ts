import { agentRuntimeLabel } from "@riziro/shared/sessions";
import type { Command } from ".";

const NO_SESSION = "请先发送一条消息创建会话，或在 Riziro 设置中选择 Agent 渠道。";

export const chooseModel: Command = async ({ bindings, chatSessions, models }, asking, words) => {
  const binding = chatSessions.bindingOf(asking.chatId);
  const runtime = chatSessions.runtimeOf(binding);
  const runtimeLabel = agentRuntimeLabel(runtime);
  const channels = models.channelsFor(runtime);
  if (channels.length === 0) {
    return `当前会话使用 ${runtimeLabel} 内核，暂无同时启用该内核的可用渠道。请先在 Riziro 设置中配置并启用渠道（需填入 API Key、至少启用一个模型，并勾选 ${runtimeLabel} 内核）。`;
  }
  const [channelNumber, modelNumber] = words.split(" ").filter(Boolean);
  if (!channelNumber) {
    const items = channels.map((channel, place) => ({
      index: place + 1,
      name: channel.name,
      modelCount: models.enabledModels(channel).length,
      isCurrent: channel.id === binding?.channelId,
    }));
    return { kind: "channels", runtimeLabel, items };
  }
  const channel = channels[Number(channelNumber) - 1];
  if (!channel) return `未找到渠道 "${channelNumber}"（当前内核: ${runtimeLabel}）。使用 /model 查看可用渠道。`;

  const offered = models.enabledModels(channel);
  if (!modelNumber) {
    const isCurrent = (id: string) => channel.id === binding?.channelId && id === binding.modelId;
    const items = offered.map(({ id, name }, place) => ({ index: place + 1, name, isCurrent: isCurrent(id) }));
    return { kind: "models", channelName: channel.name, channelIndex: Number(channelNumber), items };
  }
  const model = offered[Number(modelNumber) - 1];
  if (!model) return `未找到模型 "${modelNumber}"。使用 /model ${channelNumber} 查看该渠道的模型。`;
  if (!binding && !chatSessions.preferredChannel()) return NO_SESSION;
  bindings.put({ ...(await chatSessions.ensure(asking)), channelId: channel.id, modelId: model.id });
  return { kind: "model-switched", channelName: channel.name, modelName: model.name };
};
