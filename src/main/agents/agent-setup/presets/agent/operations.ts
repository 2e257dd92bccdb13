/** What the agent's preset tools do. Each checks first that the person has asked for it in this turn. */
import type { PresetCreateInput } from "@riziro/shared/messages";
import {
  PRESET_FIELD_NAMES,
  presetReferenceTo,
  presetScopeOf,
  type AgentPreset,
  type PresetReference,
} from "@riziro/shared/presets";
import { isSamePreset } from "../references";
import { assertNamed, assertPresetToolOperation, growth, record, referenceOf } from "./asked-for";
import { diffPresetCapabilities, gainsOf } from "./capability-diff";
import type { AgentPresetPorts, PresetTarget } from "./ports";
import { createPresetProposals } from "./proposals";
import type { PendingChanges, PresetToolContext } from "./turn-context";

export type PresetOperations = ReturnType<typeof createPresetOperations>;

/**
 * Name and description are already written out in the summary; channelId and modelId are left out
 * of it altogether.
 */
const HIDDEN_FIELDS = ["name", "description", "channelId", "modelId"];

/**
 * Unset fields become null rather than undefined, so their keys survive conversion to JSON and the
 * model sees that the field exists but is empty.
 */
function toPresetToolSummary(preset: AgentPreset, defaultPresetId: string | undefined) {
  const { id, name, description, isBuiltin = false } = preset;
  const shown = PRESET_FIELD_NAMES.filter((field) => !HIDDEN_FIELDS.includes(field));
  return {
    id,
    scope: presetScopeOf(preset),
    presetReference: presetReferenceTo(preset),
    name,
    description,
    isBuiltin,
    isDefault: id === defaultPresetId,
    ...Object.fromEntries(shown.map((field) => [field, preset[field] ?? null])),
  };
}

/**
 * `pending` must be the same store whose contextOf opens the turns. A proposal recorded here is
 * looked up there when the next message arrives, and commit compares the two again.
 */
export function createPresetOperations(ports: AgentPresetPorts, pending: PendingChanges) {
  // Shared result of create and copy. The flags are constants because neither path calls
  // rebindSession or setDefault; the message tells the model the same.
  function created({ sessionId, workspaceSlug }: PresetToolContext, operation: string, preset: AgentPreset) {
    console.info(
      `[Agent 预设工具] operation=${operation} session=${sessionId} workspace=${workspaceSlug} preset=${preset.id}`,
    );
    return {
      operation,
      preset,
      scope: "workspace",
      currentSessionChanged: false,
      defaultChanged: false,
      nextStep: "created_not_applied",
      message: "预设已创建，但未切换当前会话，也未更改工作区默认预设。",
    };
  }

  // Runs the checks first, then records the request, rebinds the session and records the change.
  // There is no await in between, so no other task of this process can move the session after the
  // comparison and before the rebinding.
  async function switchSession(context: PresetToolContext, target: PresetTarget) {
    const workspaceSlug = assertPresetToolOperation(context, "switch");
    const { sessionId, currentPresetReference: from } = context;
    const to = referenceOf(target, workspaceSlug);
    // `from` was fixed when the turn began. If the session now points elsewhere, for instance
    // after an earlier switch in this turn, the capability diff would start from the wrong preset.
    if (!isSamePreset(ports.getSessionReference(sessionId), from)) {
      throw new Error("会话预设已在当前轮期间变化，请基于最新状态重新发起切换");
    }
    // Both lookups throw for a preset that the workspace cannot use, which ends the switch before
    // anything is recorded or changed.
    const previousPreset = ports.getPreset(from, workspaceSlug);
    const preset = ports.getPreset(to, workspaceSlug);
    assertNamed(context, preset);
    const capabilityDiff = diffPresetCapabilities(previousPreset, from, preset, to);
    const gains = gainsOf(capabilityDiff);
    const event = {
      operation: "switch",
      workspaceSlug,
      from,
      to,
      gains,
      authorization: "explicit_user_intent",
    } as const;
    // Stands before the rebinding, so an error here leaves the session on its preset.
    record(ports, context, { type: "preset_change_requested", ...event }, "无法记录预设切换审计，操作未执行");

    // Switching to the preset already in use skips the rebinding, and with it the undo below, but
    // both audit events are still recorded.
    const isOther = !isSamePreset(from, to);
    if (isOther) ports.rebindSession(sessionId, to);
    let auditEventId: string;
    try {
      auditEventId = record(ports, context, { type: "preset_changed", ...event }, "无法记录预设切换审计");
    } catch (error) {
      // The comparison above has shown that the session was on `from`, so binding it there again
      // restores the earlier state. The audit error is then passed on.
      if (isOther) ports.rebindSession(sessionId, from);
      throw error;
    }
    const named = ({ presetId, presetScope }: PresetReference) => `${presetScope}:${presetId}`;
    console.info(
      `[Agent 预设工具] operation=switch session=${sessionId} workspace=${workspaceSlug} from=${named(from)} to=${named(to)} elevated=${capabilityDiff.elevatesCapabilities}`,
    );
    return {
      operation: "switch",
      previousPreset: toPresetToolSummary(previousPreset, undefined),
      preset: toPresetToolSummary(preset, undefined),
      capabilityDiff,
      currentSessionChanged: isOther,
      currentTurnChanged: false,
      effectiveFrom: "next_turn",
      authorization: "explicit_user_intent",
      auditEventId,
      message: isOther
        ? `当前会话已切换到“${preset.name}”；当前轮能力快照不变，从下一轮消息开始生效。${growth(gains)}`
        : `当前会话已经使用“${preset.name}”；未改变当前轮能力快照。`,
    };
  }

  return {
    list({ workspaceSlug }: PresetToolContext) {
      const defaultPresetId = ports.getDefault(workspaceSlug)?.presetId ?? "";
      const presets = ports.listPresets(workspaceSlug);
      return { defaultPresetId, presets: presets.map((preset) => toPresetToolSummary(preset, defaultPresetId)) };
    },

    // The check supplies the workspace slug, so the preset goes to the turn's own workspace; the
    // model has no say in where.
    async create(context: PresetToolContext, input: PresetCreateInput) {
      const slug = assertPresetToolOperation(context, "create");
      return created(context, "create", await ports.createPreset(slug, input));
    },

    async copy(context: PresetToolContext, { id, scope }: PresetTarget, name?: string) {
      const slug = assertPresetToolOperation(context, "copy");
      // ID and scope must both match, so a preset with the right ID in another scope is not taken
      // for the source. The error comes before anything is copied.
      const isThere = ports.listPresets(slug).some((preset) => preset.id === id && presetScopeOf(preset) === scope);
      if (!isThere) throw new Error(`当前工作区不可用的源预设: ${scope}:${id}`);
      return created(context, "copy", await ports.copyPreset(slug, referenceOf({ id, scope }, slug), name));
    },

    switchSession,
    ...createPresetProposals(ports, pending, toPresetToolSummary),
  };
}
