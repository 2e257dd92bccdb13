/*
 * Connects the messages of the page to the parts that read, edit, enable, rebind and transfer
 * presets. The handlers hold no state and few rules of their own: they pass arguments on, shape
 * answers for the page, and settle loosely typed values such as flags. Messages that can alter
 * presets run through `changing`, which announces the change once the work has ended. Pure reads,
 * the export and the two rebindings of a single session or automation go without it.
 */
import type { PageMessages } from "@riziro/desktop";
import { normalizeAgentSessionRecord } from "@riziro/shared/sessions";
import type { Sessions } from "../../../workplace/sessions";
import type { PresetAuditLog } from "./agent/audit-log";
import { checkedReference, type PresetBindings } from "./bindings";
import type { PresetCatalog } from "./catalog";
import { isUsable } from "./choice";
import type { PresetEditing } from "./editing";
import type { PresetEnablement } from "./enablement";
import type { PresetRebinding } from "./rebinding";
import type { ReferenceReports } from "./references";
import type { PresetTransfer } from "./transfer";

interface HandlerParts {
  catalog: PresetCatalog;
  references: ReferenceReports;
  bindings: PresetBindings;
  enablement: PresetEnablement;
  rebinding: PresetRebinding;
  editing: PresetEditing;
  transfer: PresetTransfer;
  audit: PresetAuditLog;
  sessions: Pick<Sessions, "listWorkspaces">;
  presetsChanged(): void;
}

/**
 * An upper bound for one request, so that the page does not receive the whole log.
 */
const SHOWN_AUDIT_EVENTS = 200;

/**
 * Called once the parts are built; `parts` stays whole beside the unpacked names because
 * `presetsChanged` and `audit` are reached through it.
 */
export function registerPresetHandlers(messages: PageMessages, parts: HandlerParts): void {
  const { catalog, references, bindings, enablement, rebinding, editing, transfer, sessions } = parts;
  const { listAll } = catalog;

  /** Also a failure may have changed something before it. */
  async function changing<Result>(work: () => Result | Promise<Result>): Promise<Result> {
    try {
      // The `await` matters: with a bare `return` of the promise, `finally` would run at once and
      // announce a change that is still under way.
      return await work();
    } finally {
      // Runs after success and failure alike, and the error of `work` still reaches the page. A
      // step such as the default can already be stored when a later one, such as the scope, fails.
      parts.presetsChanged();
    }
  }

  // Presets of the workspace and built-in ones are listed even when switched off, so that they can
  // be switched on again. One of scope "user-global" that is not usable here appears only if the
  // page asks for it.
  messages.handle("agent:list-presets", (_, slug, includeInactiveGlobal) =>
    listAll(slug).filter((preset) => preset.scope !== "user-global" || isUsable(preset) || includeInactiveGlobal),
  );
  // Other kinds of diagnostics give an empty array, which `flatMap` drops, so just the references
  // of invalid files are left.
  messages.handle("agent:list-damaged-presets", (_, slug) =>
    catalog.workspaces.read(slug).diagnostics.flatMap(({ kind, ref }) => (kind === "invalid-file" ? ref : [])),
  );
  messages.handle("agent:list-global-presets", () => {
    const { presets, damage } = catalog.global.read();
    // Reading a damaged file does not throw by itself, it only reports `damage`. Here that becomes
    // an error, since an empty list would look as if the person had no global presets.
    if (damage) throw new Error(damage);
    return [...presets];
  });
  messages.handle("agent:get-default-preset", (_, slug) => catalog.defaultOf(slug)?.id ?? "");
  messages.handle("agent:get-preset-reference-report", (_, reference) => references.reportOn(reference));
  // Offers what can be taken over from elsewhere, so the asking workspace is left out. Three
  // fields of each preset are sent, not its prompt or rights, and presets that are switched off
  // over there are not filtered out.
  messages.handle("agent:get-other-workspace-presets", (_, currentSlug) =>
    sessions.listWorkspaces().flatMap(({ slug, name }) =>
      slug === currentSlug
        ? []
        : {
            workspaceSlug: slug,
            workspaceName: name,
            presets: catalog.workspaces
              .read(slug)
              .config.presets.map(({ id, name, description }) => ({ id, name, description })),
          },
    ),
  );

  messages.handle("agent:list-preset-audit", () => parts.audit.recent(SHOWN_AUDIT_EVENTS));

  messages.handle("agent:create-preset", (_, slug, input) => changing(() => editing.createIn(slug, input)));
  messages.handle("agent:create-global-preset", (_, input) => changing(() => editing.createGlobal(input)));
  messages.handle("agent:copy-preset", (_, slug, fromId, name) => changing(() => editing.copyIn(slug, fromId, name)));
  messages.handle("agent:copy-preset-to-workspace", (_, reference, slug, name) =>
    changing(() => editing.freezeInto(slug, reference, name)),
  );
  messages.handle("agent:import-preset-from-workspace", (_, targetSlug, sourceSlug, presetId) =>
    changing(() => editing.takeOver(targetSlug, sourceSlug, presetId)),
  );
  messages.handle("agent:update-preset", (_, slug, presetId, updates) =>
    changing(() => editing.updateIn(slug, presetId, updates)),
  );
  messages.handle("agent:update-global-preset", (_, presetId, updates) =>
    changing(() => editing.updateGlobal(presetId, updates)),
  );
  messages.handle("agent:delete-preset", (_, slug, presetId) => changing(() => editing.deleteIn(slug, presetId)));
  messages.handle("agent:delete-global-preset", (_, reference) => changing(() => editing.deleteGlobal(reference)));
  // Only an explicit `false` gives up the workspace's copy; when the argument is missing, the copy
  // is kept.
  messages.handle("agent:promote-workspace-preset-to-global", (_, slug, presetId, targetSlugs, keepsCopy) =>
    changing(() => editing.promote(slug, presetId, targetSlugs, keepsCopy !== false)),
  );
  // Changes no preset, hence no announcement. The window is that of the page that asked.
  messages.handle("agent:export-presets", ({ window }, slug, presetIds) =>
    transfer.exportFrom(slug, presetIds, window),
  );
  messages.handle("agent:import-presets", ({ window }, slug) => changing(() => transfer.importInto(slug, window)));

  messages.handle("agent:set-default-preset-reference", (_, slug, reference) =>
    changing(() => enablement.setDefault(slug, reference)),
  );
  // `String` lets `setDefaultId` trim whatever arrives. A missing argument becomes the text
  // "undefined" and fails as an unknown preset, instead of clearing the default.
  messages.handle("agent:set-default-preset", (_, slug, presetId) =>
    changing(() => enablement.setDefaultId(slug, String(presetId))),
  );
  messages.handle("agent:enable-global-preset-in-workspace", (_, slug, reference) =>
    changing(() => enablement.enable(slug, reference)),
  );
  messages.handle("agent:disable-global-preset-in-workspace", (_, slug, reference) =>
    changing(() => enablement.disable(slug, reference)),
  );
  // Only a real `true` switches on; anything else takes the path of switching off, with its check
  // for sessions and automations that still use the preset.
  messages.handle("agent:set-workspace-preset-enabled", (_, slug, presetId, isEnabled) =>
    changing(() => enablement.setOwnEnabled(slug, presetId, isEnabled === true)),
  );
  messages.handle("agent:rebind-and-disable-global-preset-scope", (_, slug, source, replacement) =>
    changing(() => rebinding.rebindAndDisable(slug, source, replacement)),
  );

  // The reference is checked inside the callback, because the workspace it must fit is that of the
  // session and the page names only the session. `expectedRevision` goes along as the page gave
  // it, and the record is normalized before it is sent back.
  messages.handle("agent:rebind-session-preset-reference", (_, sessionId, reference, expectedRevision) =>
    normalizeAgentSessionRecord(
      bindings.rebind(sessionId, (slug) => checkedReference(reference, slug), { expectedRevision }),
    ),
  );
  messages.handle("agent:rebind-automation-preset-reference", (_, automationId, reference) =>
    rebinding.rebindAutomation(automationId, reference),
  );
}
