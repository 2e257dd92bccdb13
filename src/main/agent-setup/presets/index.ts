import type { PageMessages } from "@riziro/desktop";
import { resolveRunPermissionMode } from "@riziro/shared/permissions";
import { buildAgentPresetPolicy, PresetResolutionError, type PresetReference } from "@riziro/shared/presets";
import { createPresetCatalog, type PresetsPorts } from "./catalog";
import { isUsable, referenceTo } from "./choice";
import type { PresetHolder, Presets } from "./face";
import { registerPresetHandlers } from "./handlers";

export type * from "./face";

export function createPresets(ports: PresetsPorts): Presets & { registerHandlers(messages: PageMessages): void } {
  const catalog = createPresetCatalog(ports);
  ports.sessions.approvals.onDecided(ports.presetsChanged);
  const { slugOf, listAll, defaultOf, resolve, bindingTo } = catalog;

  function referenceOf(session: PresetHolder): PresetReference | undefined {
    const slug = slugOf(session);
    const { presetId = session.presetId, presetScope } = session.presetReference ?? {};
    const isOwn = ({ id, scope }: { id: string; scope?: string }) =>
      id === presetId && scope === (presetScope ?? scope);
    const presets = listAll(slug);
    // What cannot be read is not gone, and the default may allow more than it does.
    const damage = presetId && !presets.some(isOwn) && catalog.damageOf(slug, presetId, presetScope);
    if (damage) throw new PresetResolutionError("PRESET_NOT_FOUND", `无法读取会话的预设 ${presetId}：${damage}`);
    const preset = presets.filter(isUsable).find(isOwn) ?? defaultOf(slug) ?? presets.find(isUsable);
    return preset && referenceTo(preset);
  }

  return {
    referenceOf,
    policyOf(session, { permissionModeOverride, ...options } = {}) {
      const reference = referenceOf(session);
      if (!reference) {
        throw new Error("AGENT_PRESET_REQUIRED: 当前工作区还没有可用预设，请先在设置中创建或启用一个 Agent 预设");
      }
      const modes = resolveRunPermissionMode(session, permissionModeOverride);
      return buildAgentPresetPolicy(resolve(reference, slugOf(session)), reference, { ...options, ...modes });
    },
    bindingForNewSession(slug, presetId) {
      const usable = listAll(slug).filter(isUsable);
      const preset = usable.find(({ id }) => id === presetId) ?? defaultOf(slug) ?? usable[0];
      return preset && bindingTo(referenceTo(preset), slug);
    },
    registerHandlers: (messages) => registerPresetHandlers(messages, catalog, ports),
  };
}
