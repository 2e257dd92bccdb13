/**
 * Signing in to a subscription for a Core. The person does that in the browser of their own desktop; the Core gets the login,
 * and it alone keeps and renews it.
 */
import type { DesktopWindow } from "@riziro/desktop";
import { SIGNS_IN_TO_CHANNELS } from "@riziro/shared/core";
import type { Channel } from "@riziro/shared/messages";
import type { ChannelKeeper, ChannelLogin } from "../../models/channels";
import { askCore, askingFor } from "./ask-core";
import { markSelection, type CoreTargets } from "./selection";

/** Who keeps the channel that a window means. Undefined for this desktop. */
export async function keeperOfLogin(
  targets: CoreTargets,
  { id: windowId }: DesktopWindow,
  { provider, target, scope }: ChannelLogin,
): Promise<ChannelKeeper | undefined> {
  const { targetId, generation, owner, client } = targets.selection(windowId);
  if (scope.targetId !== targetId || scope.generation !== generation) throw new Error("Core 已切换，请重新发起授权");
  if (owner === "desktop") return undefined;
  if (!client) throw new Error("当前 Core 未连接");
  if (!client.capabilities.includes(SIGNS_IN_TO_CHANNELS)) throw new Error("当前 Core 未授权或不支持渠道 OAuth");
  const isCurrent = markSelection(targets, windowId);
  const ask = askingFor(targets, windowId);
  function assertCurrent(): void {
    if (!isCurrent()) throw new Error("Core 已切换，授权不会写入新目标");
  }

  /** Apart from the keys that people enter: the Core keeps a login and renews it. */
  async function write(channel: object, login: string): Promise<Channel> {
    assertCurrent();
    const service = { family: "channel", operation: "writeChannelOAuth" } as const;
    const args = [{ provider, ...channel, credentials: JSON.parse(login) as unknown }];
    return (await askCore(targets, { name: "core-target:create-channel", service, args, windowId })) as Channel;
  }

  if (typeof target !== "string") {
    const isComplete = target?.name?.trim() && target.models?.some(({ enabled }) => enabled);
    if (!isComplete) throw new Error("请填写渠道名称并至少启用一个模型");
  } else {
    const found = (await ask("core-target:channels")).find(({ id }) => id === target);
    if (found?.provider !== provider || found.serverManaged) throw new Error("OAuth 渠道不存在或类型不匹配");
    assertCurrent();
  }
  return {
    find: async (id) => (await ask("core-target:channels")).find((channel) => channel.id === id),
    create: ({ apiKey, ...channel }) => write({ channel }, apiKey),
    update: (channelId, { apiKey }) => write({ channelId }, apiKey ?? ""),
  };
}
