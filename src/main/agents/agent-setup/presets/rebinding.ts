/** Takes a preset away from a workspace that still uses it: everything there gets another one first. */
import type { Automation, PresetReferenceBlocker, PresetScopeRebindResult } from "@riziro/shared/messages";
import { presetReferenceTo, PresetResolutionError, type PresetReference } from "@riziro/shared/presets";
import type { Sessions } from "../../../workplace/sessions";
import { allOrNothing, type Undo } from "./all-or-nothing";
import { checkedReference, type PresetBindings } from "./bindings";
import type { PresetCatalog } from "./catalog";
import { sharedReference, type PresetEnablement } from "./enablement";
import { isSamePreset, withBlockers, type PresetUser, type ReferenceReports } from "./references";

export interface AutomationsPort {
  listAutomations(): readonly PresetUser[];
  /** With null it follows the default of its workspace. Throws when there is no such automation. */
  rebindAutomation(
    automationId: string,
    reference: PresetReference | null,
    options?: { inPassing: boolean },
  ): Automation;
}

/**
 * The catalog looks presets up and checks them, references tells who uses one, and bindings and
 * enablement make the changes. Sessions and automations are also reached directly, to read and put
 * back what they had.
 */
interface RebindingParts {
  catalog: PresetCatalog;
  references: ReferenceReports;
  bindings: PresetBindings;
  enablement: PresetEnablement;
  sessions: Pick<Sessions, "getSession" | "updateSession" | "getWorkspace">;
  automations: AutomationsPort;
}

export type PresetRebinding = ReturnType<typeof createPresetRebinding>;
/**
 * How many users were moved, by the same reasons that the blockers of a report carry.
 */
type Counts = Record<PresetReferenceBlocker["reason"], number>;

export function createPresetRebinding(parts: RebindingParts) {
  const { catalog, references, bindings, enablement, sessions, automations } = parts;

  // One way of moving for each reason. Each reads the former state before it changes anything and
  // hands `undo` a step that brings it back, so a reason added to the blockers needs an entry here
  // with its own way back.
  const moves: Record<keyof Counts, (id: string, slug: string, to: PresetReference, undo: Undo) => Promise<void>> = {
    async "workspace-default"(_, slug, to, undo) {
      const former = catalog.defaultOf(slug);
      // Registered before the change, so a default that fails halfway is put back as well. Null
      // stands for a workspace that had none.
      undo(() => enablement.storeDefault(slug, former ? presetReferenceTo(former, slug) : null));
      await enablement.setDefault(slug, to);
    },
    async session(id, _, to, undo) {
      const { presetId, presetReference, permissionMode, permissionModeSource } = sessions.getSession(id) ?? {};
      // The permission mode and its source are kept along with the preset, so that undoing the
      // move restores all four fields together.
      const former = { presetId, presetReference, permissionMode, permissionModeSource };
      bindings.rebind(id, () => to, { inPassing: true });
      undo(() => sessions.updateSession(id, former, { inPassing: true }));
    },
    async automation(id, slug, to, undo) {
      const automation = automations.listAutomations().find((one) => one.id === id);
      automations.rebindAutomation(id, to);
      // An automation that named its preset by a bare id comes back with a full reference; one
      // whose preset cannot be found comes back with null and follows the default.
      undo(() => automations.rebindAutomation(id, (automation && references.referenceOf(automation, slug)) ?? null));
    },
  };

  // Moves one user after another and stops at the first that throws. Without an `undo` from the
  // caller, those already moved stay with the replacement.
  async function moveUsers(
    slug: string,
    blockers: readonly PresetReferenceBlocker[],
    replacement: PresetReference,
    undo: Undo = () => {},
  ): Promise<Counts> {
    const counts: Counts = { "workspace-default": 0, session: 0, automation: 0 };
    for (const { reason, objectIds } of blockers) {
      for (const id of objectIds) {
        await moves[reason](id, slug, replacement, undo);
        counts[reason]++;
      }
    }
    return counts;
  }

  // All checks come before the first change. Then the users move, and the preset is switched off
  // last, so that none of those in the report is left with a preset that is gone.
  async function rebindAndDisable(
    slug: string,
    givenSource: PresetReference,
    givenReplacement?: PresetReference,
  ): Promise<PresetScopeRebindResult> {
    const source = sharedReference(givenSource, "解除");
    const report = references.reportOn(source);
    // The report covers all workspaces, but just the users in this one stand in the way. With two
    // sessions here and three elsewhere, the two have to move.
    const blockers = report.blockers.filter(({ workspaceSlug }) => workspaceSlug === slug);
    const replacement = givenReplacement && checkedReference(givenReplacement, slug);
    if (blockers.length > 0 && !replacement) {
      // Counted anew for this workspace: in that example the error says 2, where the whole report
      // says 5.
      const details = withBlockers(blockers, report);
      throw new PresetResolutionError("PRESET_DELETE_BLOCKED", "当前工作区仍有预设引用，必须选择替代预设", details);
    }
    // Without a replacement this is false, since the source has an id and undefined has none.
    if (isSamePreset(replacement, source)) {
      throw new PresetResolutionError("PRESET_SCOPE_MISMATCH", "替代预设不能与待解除作用域的预设相同");
    }
    // The result is not needed. A replacement that cannot be resolved here has to fail before
    // anyone is moved.
    if (replacement) catalog.resolve(replacement, slug);

    return allOrNothing("预设作用域改绑失败", async (undo) => {
      // Stays undefined without a replacement, which gets this far when there is nobody to move;
      // the counts below then become 0.
      const counts = replacement && (await moveUsers(slug, blockers, replacement, undo));
      await enablement.disable(slug, source);
      return {
        workspaceSlug: slug,
        source,
        ...(replacement && { replacement }),
        reboundDefaults: counts?.["workspace-default"] ?? 0,
        reboundSessions: counts?.session ?? 0,
        reboundAutomations: counts?.automation ?? 0,
        scopeDisabled: true,
      };
    });
  }

  return {
    moveUsers,
    rebindAndDisable,
    /** Null unbinds: it follows the default of its workspace again. */
    rebindAutomation(id: string, given: PresetReference | null): Automation {
      const automation = automations.listAutomations().find((one) => one.id === id);
      if (!automation) throw new PresetResolutionError("PRESET_NOT_FOUND", `自动任务不存在: ${id}`);
      const slug = sessions.getWorkspace(automation.workspaceId ?? "")?.slug;
      // Null passes through unchecked, as there is no preset to look up.
      const reference = given && checkedReference(given, slug);
      if (reference) catalog.resolve(reference, slug);
      return automations.rebindAutomation(id, reference);
    },
  };
}
