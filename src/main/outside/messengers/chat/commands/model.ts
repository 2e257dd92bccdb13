/*
 * Chooses the channel and model of a chat in up to three stages, depending on how much was typed:
 * nothing lists the channels, a channel alone lists its models, and both make the switch. Numbers
 * for channels count in the list the chat was last shown, which `lists` keeps between messages.
 * The desk and the binding are changed only after channel and model have both been found and a
 * session is ensured.
 */
import { agentRuntimeLabel } from "@riziro/shared/sessions";
import { createModelChoice } from "../model-choice";
import { isCalled, pick, type Command } from "./command";
import { NO_SESSION_ON_CORE } from "./status";

const NO_SESSION = "请先发送一条消息创建会话，或在 Riziro 设置中选择 Agent 渠道。";

export const chooseModel: Command = async ({ bindings, chatSessions, desk, lists, ports }, asking, words) => {
  const { isOnCore } = desk;
  const binding = chatSessions.bindingOf(asking.chatId);
  const { session, runtime, ...current } = await chatSessions.look(binding);
  if (isOnCore && !session) return NO_SESSION_ON_CORE;
  const runtimeLabel = agentRuntimeLabel(runtime);
  const models = createModelChoice(await desk.listChannels());
  const channels = models.channelsFor(runtime);
  if (channels.length === 0) {
    return isOnCore
      ? "当前会话没有可用的 Core 渠道。"
      : `当前会话使用 ${runtimeLabel} 内核，暂无同时启用该内核的可用渠道。请先在 Riziro 设置中配置并启用渠道（需填入 API Key、至少启用一个模型，并勾选 ${runtimeLabel} 内核）。`;
  }
  // Empty `words` split into one empty string, which the filter removes, so a bare command gets
  // the channel list.
  const [wantedChannel, ...rest] = words.split(" ").filter(Boolean);
  if (!wantedChannel) {
    lists.show(asking.chatId, "channels", channels);
    const items = channels.map((channel, place) => ({
      index: place + 1,
      name: channel.name,
      modelCount: models.enabledModels(channel).length,
      isCurrent: channel.id === current.channelId,
    }));
    return { kind: "channels", runtimeLabel, items };
  }
  /** Also by what it is called, on a Core. */
  const isMeant = (wanted: string) => (one: { id: string; name: string }) =>
    isOnCore && (one.id === wanted || isCalled(one.name, wanted));
  const shown = lists.shownIn(asking.chatId, "channels");
  // Off a Core `isMeant` is false for everything, so only a number finds a channel there. On a
  // Core an id or name works too, and two matches count as none.
  const channel = pick(desk, channels, wantedChannel, isMeant(wantedChannel), shown);
  if (!channel) {
    return isOnCore
      ? "未找到唯一渠道。使用 /model 查看列表。"
      : `未找到渠道 "${wantedChannel}"（当前内核: ${runtimeLabel}）。使用 /model 查看可用渠道。`;
  }

  const offered = models.enabledModels(channel);
  // On a Core a name may contain spaces: "2 Big Model" means channel 2 and "Big Model". Elsewhere
  // only the word right after the channel counts.
  const wantedModel = isOnCore ? rest.join(" ") : rest[0];
  if (!wantedModel) {
    const isCurrent = (id: string) => channel.id === current.channelId && id === current.modelId;
    const items = offered.map(({ id, name }, place) => ({
      index: place + 1,
      name: isOnCore ? `${name} [${id}]` : name,
      isCurrent: isCurrent(id),
    }));
    // The index below is read from the shown list, so that list must contain this channel. An
    // older list that has it is kept, and its numbers stay valid for the chat.
    if (!shown?.includes(channel.id)) lists.show(asking.chatId, "channels", channels);
    const channelIndex = lists.shownIn(asking.chatId, "channels")!.indexOf(channel.id) + 1;
    return { kind: "models", channelName: channel.name, channelIndex, items };
  }
  const model = pick(desk, offered, wantedModel, isMeant(wantedModel));
  if (!model) {
    return isOnCore
      ? "未找到唯一模型。使用 /model <渠道> 查看列表。"
      : `未找到模型 "${wantedModel}"。使用 /model ${wantedChannel} 查看该渠道的模型。`;
  }
  // Only a run that is not yet stopping blocks the switch; without an owner the comparison is with
  // undefined and passes.
  if (isOnCore && session && ports.runs.ownerOf(session.id)?.isStopping === false) {
    return "当前运行还未结束；请等候后再切换模型。";
  }
  if (!binding && !chatSessions.preferredChannel()) return NO_SESSION;
  const bound = await chatSessions.ensure(asking);
  // The desk goes first: if it rejects, the binding keeps its former channel and model.
  await desk.chooseModel(bound.sessionId, channel.id, model.id);
  bindings.put({ ...bound, channelId: channel.id, modelId: model.id });
  return isOnCore
    ? `已切换到：${channel.name} / ${model.name}`
    : { kind: "model-switched", channelName: channel.name, modelName: model.name };
};
