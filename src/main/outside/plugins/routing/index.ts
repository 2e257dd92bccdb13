/**
 * Plugins have a say in which model is asked. A plugin writes rules; the person lets a conversation follow them. A rule
 * counts only while its plugin may write them, and whatever is wrong here, the conversation goes on with the person's
 * own choice.
 */
import type { PageMessages } from "@riziro/desktop";
import { messageOf } from "@riziro/shared";
import type { PluginRouting } from "@riziro/shared/messages";
import type { ModelRoutingRule, PluginManifest } from "@riziro/shared/plugins";
import { channelServesChat, channelSupportsAgentRuntime } from "@riziro/shared/providers";
import type { AgentRuntime } from "@riziro/shared/sessions";
import type { Grants } from "../grants";
import { failedBecause, findUsableModel, type PluginChannel } from "../operations";
import type { PluginLibrary } from "../packages";
import { createRoutingFile } from "./routing-file";
import { isRuleActive } from "./rules";

interface RoutingPorts {
  path: string;
  library: Pick<PluginLibrary, "find" | "lastRead">;
  grants: Pick<Grants, "permit" | "check">;
  channels(): readonly PluginChannel[];
  messages: Pick<PageMessages, "sendToAll">;
}

interface ModelChoice {
  channelId: string;
  modelId: string;
}

const PERMISSION = "modelRouting.rules.write";
function assertKey(key: unknown): void {
  if (typeof key !== "string" || !/^(chat|agent):.{1,200}$/.test(key)) throw new Error("任务标识非法");
}

const offersRules = ({ contributes }: PluginManifest) => (contributes.modelRoutingPolicies ?? []).length > 0;

export type Routing = ReturnType<typeof createRouting>;

export function createRouting({ path, library, grants, channels, messages }: RoutingPorts) {
  const file = createRoutingFile(path);

  function decide(key: string, pluginId: string, chosen: ModelChoice, runtime: AgentRuntime | undefined) {
    try {
      const { manifest } = grants.check(library.lastRead(pluginId), PERMISSION).plugin;
      const all = channels();
      const now = new Date();
      for (const rule of file.rulesOf(pluginId)) {
        const channel = isRuleActive(rule, now) && findUsableModel(all, rule.channelId, rule.modelId);
        if (!channel) continue;
        const serves = runtime ? channelSupportsAgentRuntime(channel, runtime) : channelServesChat(channel);
        if (!serves) continue;
        const { channelId, modelId } = rule;
        return { model: { channelId, modelId }, reason: `${manifest.name} · ${rule.title}` };
      }
      return { model: chosen, reason: "没有匹配的可用规则，使用手动选择的模型" };
    } catch (error) {
      console.info(`[插件] ${pluginId} 不能为 ${key} 选择模型:`, messageOf(error));
      return { model: chosen, reason: "插件不可用，使用手动选择的模型" };
    }
  }

  function tell(key: string, state: PluginRouting): void {
    messages.sendToAll("plugin:routing-changed", { key, state });
  }
  function set(key: string, state: PluginRouting): void {
    file.setSession(key, state);
    tell(key, state);
  }

  return {
    /** The model for what the person says next in a conversation ("chat:…") or to an agent ("agent:…"). Never throws. */
    route(key: string, chosen: ModelChoice, runtime?: AgentRuntime): ModelChoice {
      try {
        const { pluginId } = file.sessionOf(key) ?? {};
        if (!pluginId) return chosen;
        const { model, reason } = decide(key, pluginId, chosen, runtime);
        set(key, { pluginId, lastDecision: { ...model, reason, at: Date.now() } });
        return model;
      } catch (error) {
        console.warn("[插件] 路由读取失败，使用原始模型:", messageOf(error) || "未知错误");
        return chosen;
      }
    },

    followedBy(key: string): PluginRouting {
      assertKey(key);
      return file.sessionOf(key) ?? { pluginId: null };
    },

    /** Null lets the conversation follow nobody. */
    async follow(key: string, pluginId: string | null): Promise<void> {
      assertKey(key);
      if (pluginId !== null) {
        const { plugin } = await grants.permit(pluginId, PERMISSION);
        if (!offersRules(plugin.manifest)) throw new Error("插件不提供路由");
      }
      set(key, { pluginId });
    },
    /** A conversation is gone. */
    forgetConversation: (key: string): void => file.setSession(key),
    /** The other conversation goes on as this one does. */
    copy(key: string, other: string): void {
      const { pluginId } = file.sessionOf(key) ?? {};
      if (pluginId) file.setSession(other, { pluginId });
    },

    rulesOf: file.rulesOf,
    setRules({ id, contributes }: PluginManifest, rules: ModelRoutingRule[]): void {
      if (!offersRules({ contributes } as PluginManifest)) throw failedBecause("插件未声明模型路由贡献");
      const lost = rules.find(({ channelId, modelId }) => !findUsableModel(channels(), channelId, modelId));
      if (lost) throw failedBecause(`规则「${lost.title}」的模型不可用`);
      file.setRules(id, rules);
    },
    forget(pluginId: string): void {
      for (const key of file.forget(pluginId)) tell(key, { pluginId: null });
    },

    /** Turns ask at once, and nobody has looked at these plugins yet. */
    async prepare(): Promise<void> {
      await Promise.all(file.followed().map(library.find));
    },
  };
}
