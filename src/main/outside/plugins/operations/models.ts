/** The person's models. A plugin never sees the key of a channel. */
import { messageOf } from "@riziro/shared";
import type { Channel } from "@riziro/shared/messages";
import { channelServesChat } from "@riziro/shared/providers";
import type { PluginModel } from "@riziro/shared/plugins";
import * as z from "zod";
import { id, requestId } from "./inputs";
import type { OperationFamily } from "./operation";
import { failedBecause } from "./plugin-host-error";

export type PluginChannel = Pick<
  Channel,
  "id" | "name" | "provider" | "enabled" | "models" | "agentRuntimes" | "credentialMode"
>;

export interface ModelPorts {
  /**
   * Asked anew for each request, so a channel that is switched off counts from the next call on.
   */
  channels(): readonly PluginChannel[];
  /** The way to ask a model. Throws a sentence when there is none. */
  openModel(channelId: string, modelId: string): (question: Question) => Promise<string>;
}

interface Question {
  prompt: string;
  system?: string | undefined;
  maxTokens: number;
  mostText: number;
  signal: AbortSignal;
}

const MOST_TEXT = 1_000_000;
const USUAL_TOKENS = 2048;

/** The channel, if the person has switched on both it and this model of it. */
export function findUsableModel(channels: readonly PluginChannel[], channelId: string, modelId: string) {
  const channel = channels.find(({ id, enabled }) => id === channelId && enabled);
  return channel?.models.some(({ id, enabled }) => id === modelId && enabled) ? channel : undefined;
}

export function modelOperations({
  channels,
  openModel,
}: ModelPorts): OperationFamily<"models.list" | "models.generate"> {
  // `openModel` throws before anything is sent, and its message is passed on to the plugin as it
  // is.
  function opened(channelId: string, modelId: string) {
    try {
      return openModel(channelId, modelId);
    } catch (error) {
      throw failedBecause(messageOf(error));
    }
  }

  return {
    "models.list": {
      permission: "models.read",
      input: z.void(),
      // A channel that is switched off adds an empty array, which `flatMap` drops, so its models
      // are missing even if they are switched on themselves.
      run: () =>
        channels().flatMap((channel) => (channel.enabled ? channel.models.filter(isOn).map(modelOf(channel)) : [])),
    },
    "models.generate": {
      permission: "models.generate",
      input: z.object({
        requestId,
        channelId: id,
        modelId: id,
        prompt: z.string().min(1).max(100_000),
        system: z.string().max(20_000).optional(),
        maxTokens: z.int().min(1).max(8192).optional(),
      }),
      async run({ channelId, modelId, prompt, system, maxTokens = USUAL_TOKENS }, { signal }) {
        // The plugin may hold an older list, so the model is looked up again: one that was
        // switched off since is refused here.
        const channel = findUsableModel(channels(), channelId, modelId);
        if (!channel) throw failedBecause("所选模型已不可用");
        // Such a channel does appear in `models.list`, with `canGenerate` false.
        if (!channelServesChat(channel)) throw failedBecause("此渠道仅支持 Agent；插件生成请选择 Chat 模型");
        // Stands outside the `try` so that its specific message is not replaced by the general one
        // below.
        const ask = opened(channelId, modelId);
        try {
          return { text: await ask({ prompt, system, maxTokens, mostText: MOST_TEXT, signal }), channelId, modelId };
        } catch (error) {
          console.warn(`[插件] 模型调用失败: ${channelId}/${modelId}`, error);
          // The plugin gets one of two fixed sentences, while the real error goes to the console
          // alone. The signal tells them apart: an aborted one means a cancelled or expired
          // request, whatever the model call has thrown.
          throw failedBecause(signal.aborted ? "模型调用已取消或超时" : "模型调用失败，请检查模型可用性和额度");
        }
      },
    },
  };
}

const isOn = ({ enabled }: { enabled: boolean }) => enabled;
/**
 * Takes the channel first and then each of its models, to fit into `map`. `canGenerate` depends on
 * the channel alone, so all its models share the same value.
 */
const modelOf =
  (channel: PluginChannel) =>
  ({ id, name }: PluginChannel["models"][number]): PluginModel => ({
    channelId: channel.id,
    channelName: channel.name,
    modelId: id,
    modelName: name,
    canGenerate: channelServesChat(channel),
  });
