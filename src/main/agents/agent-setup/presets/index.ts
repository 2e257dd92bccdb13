/**
 * How an agent works: its model, prompt, tools and rights, under a name. The fields are one table
 * (`shared/presets/fields.ts`) for editor, imports, agents and summaries. An agent gets preset tools only when the
 * person's own message asks for them; what it wants to change waits for their "确认".
 */
import { join } from "node:path";
import type { AgentTool } from "@riziro/agent-core/contract";
import type { PageMessages } from "@riziro/desktop";
import type { RunInitiator } from "@riziro/shared/messages";
import { resolveRunPermissionMode } from "@riziro/shared/permissions";
import {
  buildAgentPresetPolicy,
  delegationPresets,
  presetReferenceTo,
  PresetResolutionError,
  resolveDelegationPresetReference,
  type AgentPreset,
  type AgentPresetPolicy,
  type PresetReference,
} from "@riziro/shared/presets";
import type { MergeContext } from "../../../application/backup";
import type { Sessions } from "../../../workplace/sessions";
import { createAgentPresetTools } from "./agent";
import { createPresetBindings, type ModelChoice, type PresetBindings } from "./bindings";
import { createPresetCatalog, type CatalogPorts } from "./catalog";
import { isUsable } from "./choice";
import { createPresetEditing } from "./editing";
import { createPresetEnablement } from "./enablement";
import type { PresetHolder, Presets } from "./interface";
import { registerPresetHandlers } from "./handlers";
import { createPresetMigration, type PresetMigrationReport } from "./migration";
import { createPresetRebinding, type AutomationsPort } from "./rebinding";
import { createReferenceReports, isSamePreset } from "./references";
import { createPresetTransfer, type TransferPorts } from "./transfer";

export { createPresetTransfer } from "./transfer";

export type * from "./interface";

export interface PresetsPorts extends CatalogPorts, TransferPorts {
  sessions: CatalogPorts["sessions"] &
    Pick<Sessions, "getSession" | "listSessions" | "updateSession" | "onWorkspaceDeleted">;
  automations: AutomationsPort;
  canUseModel(choice: ModelChoice): boolean;
  auditLogPath: string;
  migrationReportPath: string;
  /** Every window must load them again. */
  presetsChanged(): void;
}

/** As much of a turn as decides what it may do with presets. */
export interface TurnOfPresets {
  sessionId: string;
  initiator: RunInitiator;
  userMessage: string;
  policy: AgentPresetPolicy;
}

interface PresetsFeature extends Presets {
  registerHandlers(messages: PageMessages): void;
  toolsFor(turn: TurnOfPresets): AgentTool[];
  /** Whether the session's workspace has such a preset. */
  isThere(id: string, sessionId: string): boolean;
  /** The presets that sessions of the workspace can have. */
  usableIn(workspaceSlug: string): readonly AgentPreset[];
  /** The session works under this preset from its next turn on. */
  choose: PresetBindings["choose"];
  /** Brings over what earlier versions have left. Only the first call does something. */
  ensurePresetSystemReady(): PresetMigrationReport;
  /** `unpacked` is the workspace's folder in a package. */
  renewPacked(workspaceSlug: string, unpacked: string): Promise<void>;
  /** Takes in the global presets of another computer that are not here yet. */
  merge(packed: unknown, context: Pick<MergeContext, "renamedSlugs" | "keepOwn">): boolean;
}

export function createPresets(ports: PresetsPorts): PresetsFeature {
  const { sessions, automations } = ports;
  const catalog = createPresetCatalog(ports);
  const references = createReferenceReports(catalog, { sessions, ...automations });
  const bindings = createPresetBindings(catalog, sessions, ports.canUseModel);
  const enablement = createPresetEnablement({ catalog, references, bindings, sessions });
  const rebinding = createPresetRebinding({ catalog, references, bindings, enablement, sessions, automations });
  const editing = createPresetEditing({ catalog, references, bindings, enablement, rebinding });
  const transfer = createPresetTransfer({ ...catalog, ...editing }, ports);
  const agent = createAgentPresetTools({ ...ports, presetsChanged, catalog, bindings, enablement, editing });
  const { renew, ...migration } = createPresetMigration({
    sessions,
    automations,
    reportPath: ports.migrationReportPath,
  });
  function presetsChanged(): void {
    try {
      bindings.letDraftsFollow();
    } catch (error) {
      console.warn("[Agent 预设] 新会话的草稿还没有换上现在的预设:", error);
    }
    ports.presetsChanged();
  }
  sessions.approvals.onDecided(presetsChanged);
  // Another workspace may get its name one day.
  sessions.onWorkspaceDeleted(async ({ slug }) => enablement.forgetWorkspace(slug));
  const { slugOf, listAll, defaultOf, resolve } = catalog;

  function referenceOf(session: PresetHolder): PresetReference | undefined {
    const slug = slugOf(session);
    const { presetId: named = session.presetId, presetScope } = session.presetReference ?? {};
    const presetId = named || catalog.defaultIdIn(slug);
    const isOwn = ({ id, scope }: { id: string; scope?: string }) =>
      id === presetId && scope === (presetScope ?? scope);
    const presets = listAll(slug);
    // What cannot be read is not gone, and the default may allow more than it does.
    const damage = presetId && !presets.some(isOwn) && catalog.damageOf(slug, presetId, presetScope);
    if (damage) throw new PresetResolutionError("PRESET_NOT_FOUND", `无法读取会话的预设 ${presetId}：${damage}`);
    const usable = presets.filter(isUsable);
    const preset = (named ? usable.find(isOwn) : undefined) ?? defaultOf(slug) ?? usable[0];
    return preset && presetReferenceTo(preset);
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
    forChild(wanted, slug) {
      const presetReference = resolveDelegationPresetReference(wanted, slug, catalog.view);
      return { presetReference, preset: resolve(presetReference, slug) };
    },
    choicesForChild: (slug) => delegationPresets(slug, catalog.view),
    async takeAlong(session, slug) {
      const reference = session.presetReference || session.presetId ? referenceOf(session) : undefined;
      if (!reference) return undefined;
      const presetReference = await editing.carryInto(slug, slugOf(session), reference);
      if (!isSamePreset(presetReference, reference)) presetsChanged();
      return { presetId: presetReference.presetId, presetReference };
    },
    bindingForNewSession: bindings.forNewSession,
    modelForNewSession: bindings.modelForNewSession,
    toolsFor: agent.toolsFor,
    isThere: (id, sessionId) =>
      listAll(slugOf(sessions.getSession(sessionId) ?? {})).some((preset) => preset.id === id),
    usableIn: (slug) => listAll(slug).filter(isUsable),
    choose: bindings.choose,
    ...migration,
    async renewPacked(slug, unpacked) {
      migration.ensurePresetSystemReady();
      // Whoever brings files of the present form would hide those that still stand in the one of an earlier version.
      const { read, write } = catalog.workspaces;
      if (read(slug).isLegacy) await write(slug, "导入", () => ({}));
      await renew(slug, join(unpacked, "config"));
    },
    merge(packed, context) {
      const isNew = catalog.global.merge(packed, context);
      if (isNew) presetsChanged();
      return isNew;
    },
    registerHandlers: (messages) =>
      registerPresetHandlers(messages, {
        catalog,
        references,
        bindings,
        enablement,
        rebinding,
        editing,
        transfer,
        audit: agent.audit,
        sessions,
        presetsChanged,
      }),
  };
}
