/** Changes in two steps: the agent proposes, and only the person's "确认" in their next message makes them. */
import { randomUUID } from "node:crypto";
import { changedFieldLabels, PRESET_FIELD_NAMES, type AgentPreset, type PresetChanges } from "@riziro/shared/presets";
import { isSamePreset } from "../references";
import { assertMeant, assertPresetToolOperation, growth, record, referenceOf } from "./asked-for";
import { diffPresetCapabilities, gainsOf } from "./capability-diff";
import { isPresetChangeConfirmation } from "./intents";
import type { AgentPresetPorts, PresetTarget } from "./ports";
import type { PendingChanges, PresetChangeProposal, PresetToolContext } from "./turn-context";

/**
 * Names what a change of the default affects, in the proposal's impact and again in the commit's
 * result.
 */
const WORKSPACE_DEFAULT = "workspace.defaultPresetReference";
/**
 * The part that differs between the two kinds; `propose` adds the session, workspace, current
 * default, audit ID and time.
 */
type Proposed = Pick<PresetChangeProposal, "kind" | "target" | "sourceUpdatedAt" | "update" | "gains">;

export function createPresetProposals(
  ports: AgentPresetPorts,
  pending: PendingChanges,
  summaryOf: (preset: AgentPreset, defaultPresetId: string | undefined) => object,
) {
  // Takes the listed entry, not getPreset's result, which includes what comes from the bases.
  // Commit later hands this same form to restorePreset as its snapshot.
  function storedPreset(slug: string, presetId: string): AgentPreset {
    const preset = ports.listPresets(slug).find(({ id, scope }) => id === presetId && scope === "workspace");
    if (!preset) throw new Error(`预设不存在: ${presetId}`);
    return preset;
  }

  /** Stored with its audit event; what the model is told of it ends with the request for the person's word. */
  function propose(context: PresetToolContext, workspaceSlug: string, proposed: Proposed, unrecorded: string) {
    const { kind, target, gains } = proposed;
    const { sessionId } = context;
    // Kept in the proposal for both kinds, so that commit can tell whether the default has moved
    // since.
    const currentDefault = ports.getDefault(workspaceSlug);
    const from = kind === "default" ? currentDefault : target;
    const event = { operation: kind, workspaceSlug, from, to: target, gains } as const;
    // Recorded before the proposal is stored: if this throws, nothing waits for a confirmation.
    const auditEventId = record(
      ports,
      context,
      { type: "preset_change_requested", ...event, authorization: "explicit_user_intent" },
      unrecorded,
    );
    const proposalId = randomUUID();
    // The clone cuts the link to the caller's update object, so later changes to that cannot alter
    // what the person confirms. Recording replaces an earlier proposal of the same session, and a
    // confirmation then refers to the newer one.
    pending.record({
      ...structuredClone(proposed),
      proposalId,
      sessionId,
      workspaceSlug,
      currentDefault,
      proposalAuditEventId: auditEventId,
      createdAt: Date.now(),
    });
    return { operation: `propose_${kind}`, proposalId, kind, currentDefault, auditEventId };
  }

  const impactOn = (affects: string[], gains: readonly string[]) => ({
    effectiveFrom: "next_turn",
    affects,
    requiresConfirmation: true,
    elevatesCapabilities: gains.length > 0,
    gains,
  });

  // Words and impact stand first in both results: the page shows them to the person, and long results lose their end.
  async function proposeUpdate(context: PresetToolContext, given: PresetTarget, update: PresetChanges) {
    const slug = assertPresetToolOperation(context, "propose_update");
    if (given.scope !== "workspace") throw new Error("Agent 只能提议更新当前工作区自定义预设");
    const target = referenceOf(given, slug);
    const preset = storedPreset(slug, given.id);
    assertMeant(context, preset, target);
    // The tool's schema accepts any key, so field names are checked here: { foo: 1 } is refused
    // with "foo" in the message. The values are left to previewOf, which throws when the result is
    // no sound preset.
    const strange = Object.keys(update).filter((name) => !(PRESET_FIELD_NAMES as string[]).includes(name));
    if (strange.length > 0) throw new Error(`预设没有这些可更新的字段: ${strange.join(", ")}`);
    const preview = ports.previewOf(preset, update, slug);
    const affects = changedFieldLabels(update);
    // An empty update has no strange names and gets past the check above; it ends here when
    // changedFieldLabels finds nothing.
    if (affects.length === 0) throw new Error("预设更新提案至少需要一个字段");

    // Compares what both versions come to rather than their stored fields, so effects that arise
    // through a base count as well. The same target serves for both sides, since an update keeps
    // the preset's identity.
    const [now, then] = [preset, preview].map((one) => ports.effectOf(one, slug));
    const gains = gainsOf(diffPresetCapabilities(now!, target, then!, target));
    const proposed: Proposed = { kind: "update", target, sourceUpdatedAt: preset.updatedAt, update, gains };
    const proposal = propose(context, slug, proposed, "无法记录预设更新提案审计");
    return {
      message: `已生成更新“${preset.name}”的提案。影响：${affects.join("、")}。${growth(gains)}请明确回复“确认”后提交，或回复“取消”。`,
      impact: impactOn(affects, gains),
      ...proposal,
      target: summaryOf(preview, proposal.currentDefault?.presetId),
      update,
    };
  }

  async function proposeDefault(context: PresetToolContext, given: PresetTarget) {
    const slug = assertPresetToolOperation(context, "propose_default");
    const target = referenceOf(given, slug);
    const preset = ports.getPreset(target, slug);
    assertMeant(context, preset, target);
    const former = ports.getDefault(slug);
    // With no former default there is nothing to compare against, and the list of gains stays
    // empty.
    const gains = former ? gainsOf(diffPresetCapabilities(ports.getPreset(former, slug), former, preset, target)) : [];
    const proposal = propose(context, slug, { kind: "default", target, gains }, "无法记录默认预设提案审计");
    return {
      message: `已生成将“${preset.name}”设为工作区默认的提案。${growth(gains)}后续新会话和未显式指定预设的会话将受影响，请明确回复“确认”后提交，或回复“取消”。`,
      impact: impactOn([WORKSPACE_DEFAULT], gains),
      ...proposal,
      target: summaryOf(preset, former?.presetId),
    };
  }

  // Goes through four stages: match the proposal to this turn, make sure nothing it rests on has
  // moved, apply and record the change, and clear the proposal. An error while applying or
  // recording leads to a rollback.
  async function commit(context: PresetToolContext) {
    const slug = assertPresetToolOperation(context, "commit_change");
    const { sessionId, pendingChange: proposal } = context;
    // The context was built when the turn began. Since then the proposal may have been replaced or
    // already committed, so the store is asked again; a second commit in the same turn finds
    // nothing.
    const isPending = proposal && pending.get(sessionId)?.proposalId === proposal.proposalId;
    if (!isPending || proposal.sessionId !== sessionId || proposal.workspaceSlug !== slug) {
      throw new Error("当前会话没有可提交的预设变更提案");
    }
    if (!isPresetChangeConfirmation(context.userMessage)) throw new Error("提交预设变更需要用户明确确认");
    const { proposalId, kind, target, update, gains } = proposal;
    // Clears before throwing, so that another "确认" cannot revive a proposal whose basis has
    // changed.
    const dropStale = (message: string) => {
      pending.clear(sessionId);
      throw new Error(message);
    };
    const former = ports.getDefault(slug);
    // Holds for updates as well: a changed workspace default also ends a proposal that only edits
    // a preset.
    if (!isSamePreset(former, proposal.currentDefault)) dropStale("工作区默认预设已变化，请重新发起提案");
    // Undefined for a change of default, which also tells the rollback which kind to undo. For an
    // update, a proposal made at updatedAt 100 is dropped if the stored preset now says 101.
    const snapshot = update && storedPreset(slug, target.presetId);
    if (snapshot && snapshot.updatedAt !== proposal.sourceUpdatedAt) dropStale("目标预设已变化，请重新发起提案");

    const event = { operation: kind, workspaceSlug: slug, from: update ? target : former, to: target, gains } as const;
    let preset: AgentPreset;
    let auditEventId: string;
    try {
      if (update) preset = await ports.updatePreset(slug, target.presetId, update);
      else {
        // Looked up before setDefault, so a target that has become unusable throws before the
        // default is written.
        preset = ports.getPreset(target, slug);
        await ports.setDefault(slug, target);
      }
      // Inside the try, because a change whose audit event cannot be recorded must be rolled back
      // too.
      auditEventId = record(
        ports,
        context,
        { type: "preset_changed", ...event, authorization: "explicit_user_confirmation", proposalId },
        "无法记录预设变更审计",
      );
    } catch (error) {
      // A failed rollback is only logged, so that the caller still gets the error that started it.
      // The proposal stays pending on this path.
      await (snapshot ? ports.restorePreset(slug, snapshot) : ports.setDefault(slug, former)).catch(
        (failure: unknown) => console.error("[Agent 预设工具] 无法撤回预设变更:", failure),
      );
      throw error;
    }
    // Reached only when both the change and its audit event have gone through.
    pending.clear(sessionId);
    return {
      operation: "commit_change",
      proposalId,
      kind,
      target: summaryOf(preset, ports.getDefault(slug)?.presetId),
      currentDefault: update ? former : target,
      affected: update ? changedFieldLabels(update) : [WORKSPACE_DEFAULT],
      effectiveFrom: "next_turn",
      auditEventId,
      message: update
        ? "预设更新已提交，从下一轮消息开始按新配置生效。"
        : "工作区默认预设已更新，从下一轮消息开始生效。",
    };
  }

  return { proposeUpdate, proposeDefault, commit };
}
