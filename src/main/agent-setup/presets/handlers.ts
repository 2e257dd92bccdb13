/*
 * Answers a page's messages about presets: listing them, setting a workspace's default and binding
 * a session to another preset. Both ways of setting a default end in setDefault and both ways of
 * rebinding end in rebind; they differ in whether the page names a bare id or a full reference. A
 * bare id is looked up among the listed presets, a reference goes through checkedReference, and
 * only then is anything written.
 */
import type { PageMessages } from "@riziro/desktop";
import { stricterPermissionMode } from "@riziro/shared/permissions";
import { PresetResolutionError, validatePresetReference, type PresetReference } from "@riziro/shared/presets";
import { normalizeAgentSessionRecord } from "@riziro/shared/sessions";
import type { PresetCatalog, PresetsPorts } from "./catalog";
import { isUsable, referenceTo } from "./choice";

export function registerPresetHandlers(messages: PageMessages, catalog: PresetCatalog, ports: PresetsPorts): void {
  const { global, workspaces, listAll, resolve, slugOf } = catalog;
  const { sessions } = ports;

  // An unusable user-global preset is listed only when the page asks for it with
  // includeInactiveGlobal; presets of other scopes are listed whether usable or not.
  messages.handle("agent:list-presets", (_, slug, includeInactiveGlobal) =>
    listAll(slug).filter((preset) => preset.scope !== "user-global" || isUsable(preset) || includeInactiveGlobal),
  );
  messages.handle("agent:list-global-presets", () => [...global.read().presets]);
  messages.handle("agent:get-default-preset", (_, slug) => catalog.defaultOf(slug)?.id ?? "");

  async function setDefault(slug: string, reference: PresetReference | undefined): Promise<void> {
    // This comes first: if it fails, the global file keeps its list of workspaces and no change is
    // announced.
    await workspaces.writeDefault(slug, reference);
    if (reference?.presetScope === "user-global") global.offerTo(slug, reference.presetId);
    ports.presetsChanged();
  }

  messages.handle("agent:set-default-preset", async (_, slug, presetId) => {
    const id = presetId.trim();
    // A blank id that matches nothing is not refused: setDefault then gets undefined, which clears
    // the default.
    const preset = listAll(slug).find((other) => other.id === id && isUsable(other));
    if (id && !preset) throw new PresetResolutionError("PRESET_NOT_FOUND", `预设不存在或未在当前工作区生效: ${id}`);
    await setDefault(slug, preset && referenceTo(preset));
    return id;
  });
  messages.handle("agent:set-default-preset-reference", async (_, slug, given) => {
    const reference = checkedReference(given, slug);
    const isOwn = reference.presetScope === "workspace";
    if (!isOwn && workspaces.read(slug).config.disabledGlobalPresetIds.includes(reference.presetId)) {
      throw new PresetResolutionError("PRESET_NOT_FOUND", `预设已在当前工作区禁用: ${reference.presetId}`);
    }
    // The result is dropped; the call stands here so that a throw ends the request before the
    // default is written.
    resolve(reference, isOwn ? slug : undefined);
    await setDefault(slug, reference);
    return reference;
  });

  /** The session takes the preset's mode with it, unless the person has chosen one that is at least as strict. */
  function rebind(sessionId: string, chosen: (slug?: string) => PresetReference, expectedRevision?: number) {
    const session = sessions.getSession(sessionId);
    if (!session) throw new PresetResolutionError("PRESET_NOT_FOUND", `会话不存在: ${sessionId}`);
    const slug = slugOf(session);
    const { presetId, presetReference, ...mode } = catalog.bindingTo(chosen(slug), slug);
    const own = session.permissionModeSource === "user" && session.permissionMode;
    // When the stricter of the two modes is the person's own, which includes a tie, the preset's
    // mode fields stay out of the patch.
    const keepsOwn = own && stricterPermissionMode(own, mode.permissionMode) === own;
    const patch = { presetId, presetReference, ...(!keepsOwn && mode) };
    return normalizeAgentSessionRecord(sessions.updateSession(sessionId, patch, { expectedRevision }));
  }

  messages.handle("agent:rebind-session-preset-reference", (_, sessionId, reference, expectedRevision) =>
    rebind(sessionId, (slug) => checkedReference(reference, slug), expectedRevision),
  );
  messages.handle("agent:update-session-preset", (_, sessionId, presetId, expectedRevision) => {
    // Passed as a function because the slug is known only once rebind has loaded the session.
    const named = (slug?: string) => {
      const preset = listAll(slug).find(({ id }) => id === presetId);
      if (preset) return referenceTo(preset);
      throw new PresetResolutionError("PRESET_UNKNOWN_REFERENCE", `无法将旧预设 ID 转换为稳定引用: ${presetId}`);
    };
    return rebind(sessionId, named, expectedRevision);
  });
}

/** It will be stored, so nothing else that a page put into it comes along. */
function checkedReference(given: PresetReference, slug: string | undefined): PresetReference {
  const { presetId, presetScope, workspaceSlug, presetVersion } = validatePresetReference(given, slug);
  // Optional fields are left out instead of being stored as undefined, so an empty workspaceSlug
  // adds no key.
  return { presetId, presetScope, ...(workspaceSlug && { workspaceSlug }), ...(presetVersion && { presetVersion }) };
}
