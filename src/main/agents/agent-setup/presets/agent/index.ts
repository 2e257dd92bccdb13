/** Agents manage presets for the person, who has to ask for it in the turn itself. */
import type { AgentTool } from "@riziro/agent-core/contract";
import { presetReferenceTo } from "@riziro/shared/presets";
import type { Sessions } from "../../../../workplace/sessions";
import type { PresetsPorts, TurnOfPresets } from "..";
import type { PresetBindings } from "../bindings";
import type { PresetCatalog } from "../catalog";
import { isUsable } from "../choice";
import type { PresetEditing } from "../editing";
import type { PresetEnablement } from "../enablement";
import { createPresetAuditLog } from "./audit-log";
import { createPresetOperations } from "./operations";
import { createPresetTools } from "./tools";
import { createPendingChanges } from "./turn-context";

interface AgentParts extends Pick<PresetsPorts, "auditLogPath" | "presetsChanged"> {
  sessions: Pick<Sessions, "getSession">;
  catalog: PresetCatalog;
  bindings: PresetBindings;
  enablement: PresetEnablement;
  editing: PresetEditing;
}

/**
 * The audit log, the pending changes and the set of sessions are made once here and shared by the
 * turns that `toolsFor` serves, so calling this anew would start with empty ones.
 */
export function createAgentPresetTools(parts: AgentParts) {
  const { sessions, catalog, bindings, enablement, editing, presetsChanged } = parts;
  const audit = createPresetAuditLog(parts.auditLogPath);
  const pending = createPendingChanges();

  /** The windows show what has become of it. */
  async function shown<Result>(work: Promise<Result>): Promise<Result> {
    // When the work fails, the error passes through and the windows are not told, as the call
    // below is not reached.
    const result = await work;
    presetsChanged();
    return result;
  }

  const operations = createPresetOperations(
    {
      // Only presets of the user-global scope have to be usable to be listed; the others pass
      // without that check.
      listPresets: (slug) =>
        catalog.listAll(slug).filter((preset) => preset.scope !== "user-global" || isUsable(preset)),
      getPreset: catalog.resolve,
      previewOf: editing.previewOf,
      effectOf: catalog.effectOf,
      getDefault(slug) {
        const preset = catalog.defaultOf(slug);
        return preset && presetReferenceTo(preset, slug);
      },
      createPreset: (slug, input) => shown(editing.createIn(slug, input)),
      // A workspace preset is copied by its id within the workspace. One of another scope is
      // frozen into the workspace from its full reference, since its id alone would not tell the
      // scope.
      copyPreset: (slug, source, name) =>
        shown(
          source.presetScope === "workspace"
            ? editing.copyIn(slug, source.presetId, name)
            : editing.freezeInto(slug, source, name),
        ),
      updatePreset: (slug, presetId, update) => shown(editing.updateIn(slug, presetId, update)),
      restorePreset: (slug, preset) => shown(editing.restoreIn(slug, preset)),
      setDefault: (slug, reference) =>
        shown<unknown>(reference ? enablement.setDefault(slug, reference) : enablement.setDefaultId(slug, "")),
      // The reference stored with the session comes first. A session that has just a preset id is
      // matched by that id among the presets of its workspace, and the answer is undefined when
      // none fits. An unknown session throws.
      getSessionReference(sessionId) {
        const session = sessions.getSession(sessionId);
        if (!session) throw new Error(`Agent 会话不存在: ${sessionId}`);
        const preset = catalog.listAll(catalog.slugOf(session)).find(({ id }) => id === session.presetId);
        return session.presetReference ?? (preset && presetReferenceTo(preset));
      },
      // Not wrapped in `shown`, so `presetsChanged` is not called from here.
      rebindSession: (sessionId, reference) => bindings.rebind(sessionId, () => reference, { isOfTurn: true }),
      appendAudit: audit.append,
    },
    pending,
  );

  /** Sessions that were asked for a change keep these tools: each time others are offered, a provider reads all anew. */
  const askedBefore = new Set<string>();

  return {
    audit,
    // Called for a turn, with the message and preset of that turn. For an unknown session the
    // workspace is undefined, and `assertPresetToolOperation` refuses such a context.
    toolsFor({ sessionId, initiator, userMessage, policy }: TurnOfPresets): AgentTool[] {
      const session = sessions.getSession(sessionId);
      const context = pending.contextOf({
        sessionId,
        userMessage,
        source: initiator,
        workspaceSlug: session && catalog.slugOf(session),
        currentPresetReference: policy.presetReference,
      });
      // Once added, a session stays in the set for as long as this object lives. That keeps the
      // tools on offer but grants nothing: what may be done still comes from the operations
      // allowed in the context of the present turn.
      if (context.workspaceSlug && context.allowedOperations.length > 0) askedBefore.add(sessionId);
      return createPresetTools(operations, context, askedBefore.has(sessionId));
    },
  };
}
