/** Which presets a workspace can use, and which of them is its default. */
import type { PresetReferenceBlocker } from "@riziro/shared/messages";
import {
  presetReferenceTo,
  PresetResolutionError,
  type AgentPreset,
  type PresetReference,
} from "@riziro/shared/presets";
import type { Sessions } from "../../../workplace/sessions";
import { checkedReference, type PresetBindings } from "./bindings";
import type { PresetCatalog } from "./catalog";
import { isUsable } from "./choice";
import { isSamePreset, withBlockers, type ReferenceReports } from "./references";
import type { WorkspacePresetChange } from "./workspace-store";

/**
 * Derived from the factory's return value, so a method added there reaches those who use the type
 * without a second declaration.
 */
export type PresetEnablement = ReturnType<typeof createPresetEnablement>;

interface EnablementParts {
  catalog: PresetCatalog;
  references: ReferenceReports;
  bindings: PresetBindings;
  sessions: Pick<Sessions, "listWorkspaces">;
}

/**
 * Two stores decide together what a workspace can use. The global file holds, per preset of scope
 * "user-global", the list of workspaces it is offered to; each workspace's own configuration holds
 * its default and the ids it has switched off. A method that touches both makes two separate
 * writes, so their order decides what remains when the second one fails.
 */
export function createPresetEnablement({ catalog, references, bindings, sessions }: EnablementParts) {
  const { global, workspaces, listAll, resolve, defaultOf } = catalog;

  async function storeDefault(slug: string, defaultReference: PresetReference | null): Promise<void> {
    // Read before the write: afterwards the old default can no longer be told from the
    // configuration, and the drafts could not be matched against it.
    const former = { slug, preset: defaultOf(slug) };
    await workspaces.write(slug, "setDefaultPreset", () => ({ defaultReference }));
    bindings.letDraftsFollow(former);
  }

  // A blank id clears the default: nothing is found, the reference becomes null, and the blank id
  // is returned. An id that is given but matches no usable preset throws, so a mistyped id cannot
  // clear the default. With the same id in several scopes, the first usable one in the order of
  // `listAll` is taken.
  async function setDefaultId(slug: string, presetId: string): Promise<string> {
    const id = presetId.trim();
    const preset = listAll(slug).find((other) => other.id === id && isUsable(other));
    if (id && !preset) throw new PresetResolutionError("PRESET_NOT_FOUND", `预设不存在或未在当前工作区生效: ${id}`);
    const reference = preset ? presetReferenceTo(preset, slug) : null;
    if (reference) resolve(reference, slug); // with one that is broken, no session could begin
    await storeDefault(slug, reference);
    return id;
  }

  async function setDefault(slug: string, given: PresetReference): Promise<PresetReference> {
    const reference = checkedReference(given, slug);
    const isOwn = reference.presetScope === "workspace";
    // Only shared presets are tested against this list. A workspace's own preset with the same id
    // must not be refused because of it.
    if (!isOwn && workspaces.read(slug).config.disabledGlobalPresetIds.includes(reference.presetId)) {
      throw new PresetResolutionError("PRESET_NOT_FOUND", `预设已在当前工作区禁用: ${reference.presetId}`);
    }
    // A shared preset is resolved without the workspace, because one of scope "user-global" may
    // not be offered here yet; the next line sees to that. Resolving comes first, so that a
    // reference that fails here has changed neither the scopes nor the default.
    resolve(reference, isOwn ? slug : undefined);
    if (reference.presetScope === "user-global") offer(reference.presetId, slug);
    await storeDefault(slug, reference);
    return reference;
  }

  /** A preset without a list of workspaces is offered to all of them, also to those that come later. */
  function offer(presetId: string, slug: string): void {
    const { workspaceScopes } = global.read();
    // `Object.hasOwn` keeps an id such as "constructor" from finding an inherited member instead
    // of a list. An empty list is still a list and means no workspace at all: offering to "b"
    // turns [] into ["b"] and ["a"] into ["a", "b"], while a preset without a list is left alone.
    const slugs = Object.hasOwn(workspaceScopes, presetId) ? workspaceScopes[presetId]! : undefined;
    if (slugs && !slugs.includes(slug)) limitTo(presetId, [...slugs, slug]);
  }

  // Taking a preset without a list from one workspace writes down all the others. With workspaces
  // a, b and c, withdrawing from b stores [a, c]; from then on a workspace d that is added later
  // does not get the preset by itself.
  function withdraw(presetId: string, slug: string): void {
    const { workspaceScopes } = global.read();
    const everywhere = sessions.listWorkspaces().map((workspace) => workspace.slug);
    const slugs = Object.hasOwn(workspaceScopes, presetId) ? workspaceScopes[presetId]! : everywhere;
    limitTo(
      presetId,
      slugs.filter((other) => other !== slug),
    );
  }

  // Replaces the list of this one preset and leaves those of the others. The whole list is given,
  // not an addition, so callers must work out the full set beforehand.
  const limitTo = (presetId: string, slugs: readonly string[]) =>
    global.change(({ workspaceScopes }) => ({ workspaceScopes: { ...workspaceScopes, [presetId]: [...slugs] } }));

  function forgetWorkspace(slug: string): void {
    const { workspaceScopes } = global.read();
    // Without this the global file would be rewritten for each deleted workspace, even when no
    // list names it.
    if (!Object.values(workspaceScopes).some((slugs) => slugs.includes(slug))) return;
    // A list that becomes empty stays as []. Dropping its key would mean the opposite, namely that
    // the preset is offered to every workspace.
    const without = ([id, slugs]: [string, readonly string[]]) => [id, slugs.filter((other) => other !== slug)];
    global.change((current) => ({
      workspaceScopes: Object.fromEntries(Object.entries(current.workspaceScopes).map(without)) as Record<
        string,
        string[]
      >,
    }));
  }

  async function enable(slug: string, given: PresetReference): Promise<void> {
    const { presetId, presetScope } = sharedReference(given, "添加");
    // Looked up before anything is written; the result itself is not used.
    catalog.find({ presetId, presetScope });
    if (presetScope === "user-global") offer(presetId, slug);
    // Most of the time nothing was switched off, and the workspace's configuration need not be
    // written.
    if (!workspaces.read(slug).config.disabledGlobalPresetIds.includes(presetId)) return;
    await workspaces.write(slug, "enablePreset", ({ disabledGlobalPresetIds }) => ({
      disabledGlobalPresetIds: disabledGlobalPresetIds.filter((id) => id !== presetId),
    }));
  }

  /** What else has to change when a workspace loses a preset: its default goes to the first that is left. */
  function withoutDefault(slug: string, reference: PresetReference): WorkspacePresetChange {
    // Compared as references and not by id alone, since presets of different scopes can share an
    // id.
    const isIt = (preset: AgentPreset) => isSamePreset(presetReferenceTo(preset, slug), reference);
    const current = defaultOf(slug);
    if (!current || !isIt(current)) return {};
    // The change is not stored yet, so the preset that goes may still be in the list as a usable
    // one and has to be left out by hand. If no other is usable, the result is empty and the
    // stored default is not touched.
    const next = listAll(slug).find((preset) => isUsable(preset) && !isIt(preset));
    return next ? { defaultReference: presetReferenceTo(next, slug) } : {};
  }

  /** Work goes on under a preset: it must not find itself under another one, which may allow more. */
  function refuseWhileUsed(
    reference: PresetReference,
    isMeant: (blocker: PresetReferenceBlocker) => boolean,
    message: string,
  ): void {
    const report = references.reportOn(reference);
    // Being a workspace's default is no obstacle, because `withoutDefault` moves that on. The
    // caller narrows the rest with `isMeant`, for example to the blockers of one workspace.
    const blockers = report.blockers.filter((blocker) => blocker.reason !== "workspace-default" && isMeant(blocker));
    if (blockers.length === 0) return;
    throw new PresetResolutionError("PRESET_DELETE_BLOCKED", message, withBlockers(blockers, report));
  }

  async function disable(slug: string, given: PresetReference): Promise<void> {
    const reference = sharedReference(given, "解除");
    const { presetId, presetScope } = reference;
    refuseWhileUsed(
      reference,
      ({ workspaceSlug }) => workspaceSlug === slug,
      "预设仍被当前工作区的会话或自动任务引用，请先完成改绑，再解除生效范围",
    );
    // The new default and the switched-off id go into one write, so the workspace is never stored
    // with only one of them. Spreading `false` adds nothing, so for a "user-global" preset only
    // the default can change here; the Set keeps an id from being listed twice.
    await workspaces.write(slug, "disablePreset", ({ disabledGlobalPresetIds }) => ({
      ...withoutDefault(slug, reference),
      ...(presetScope === "builtin-meta" && {
        disabledGlobalPresetIds: [...new Set([...disabledGlobalPresetIds, presetId])],
      }),
    }));
    // Comes last, because `withoutDefault` must still see the preset as the workspace's default.
    // Once the scope has shrunk, that comparison could miss it and no successor would be stored.
    if (presetScope === "user-global") withdraw(presetId, slug);
  }

  // Switching off is refused for a use in any workspace, not just this one. Switching on needs no
  // such check and does not bring back a default that had moved on.
  async function setOwnEnabled(slug: string, presetId: string, isEnabled: boolean): Promise<void> {
    const reference: PresetReference = { presetId, presetScope: "workspace", workspaceSlug: slug };
    catalog.find(reference);
    if (!isEnabled) refuseWhileUsed(reference, () => true, "预设仍被会话或自动任务引用，请先改绑");
    await workspaces.write(slug, "setWorkspacePresetEnabled", ({ disabledWorkspacePresetIds }) => {
      // Taken out first in both cases, so that switching off twice still leaves the id in the list
      // once.
      const others = disabledWorkspacePresetIds.filter((id) => id !== presetId);
      if (isEnabled) return { disabledWorkspacePresetIds: others };
      return { ...withoutDefault(slug, reference), disabledWorkspacePresetIds: [...others, presetId] };
    });
  }

  return {
    setDefaultId,
    setDefault,
    storeDefault,
    limitTo,
    enable,
    disable,
    forgetWorkspace,
    setOwnEnabled,
    withoutDefault,
    refuseWhileUsed,
  };
}

/** Of a preset that several workspaces can have. */
export function sharedReference(given: PresetReference, verb: "添加" | "解除"): PresetReference {
  // Checked without a workspace, since none owns a shared preset. One that belongs to a workspace
  // is turned away here, before `enable` or `disable` has changed anything.
  const reference = checkedReference(given, undefined);
  if (reference.presetScope !== "workspace") return reference;
  throw new PresetResolutionError("PRESET_READ_ONLY", `只有全局或元预设可以${verb}工作区范围`);
}
