/** Presets are made, copied, changed and removed. The built-in ones can only be copied. */
import { isDeepStrictEqual } from "node:util";
import type { PresetCreateInput, PresetReferenceBlocker, PresetUpdate } from "@riziro/shared/messages";
import {
  presetReferenceTo,
  PresetResolutionError,
  toPresetDraft,
  type AgentPreset,
  type PresetReference,
} from "@riziro/shared/presets";
import { allOrNothing, type Undo } from "./all-or-nothing";
import { checkedReference, type PresetBindings } from "./bindings";
import type { PresetCatalog } from "./catalog";
import { isUsable } from "./choice";
import { createPresetDrafts, nameOfCopy } from "./drafts";
import type { PresetEnablement } from "./enablement";
import type { PresetRebinding } from "./rebinding";
import { isSamePreset, type ReferenceReports } from "./references";
import { isBuiltinId } from "./stored-preset";

interface EditingParts {
  catalog: PresetCatalog;
  bindings: PresetBindings;
  references: ReferenceReports;
  enablement: PresetEnablement;
  rebinding: PresetRebinding;
}

export type PresetEditing = ReturnType<typeof createPresetEditing>;

const notFound = (message: string) => new PresetResolutionError("PRESET_NOT_FOUND", message);

function refuseBuiltin(presetId: string): void {
  if (!isBuiltinId(presetId)) return;
  throw new PresetResolutionError("PRESET_READ_ONLY", `内置预设不可修改或删除: ${presetId}`);
}

/**
 * Workspace presets change through asynchronous writes, global ones through synchronous changes of
 * one file. Both paths run their checks first, then store, and only then let sessions follow.
 */
export function createPresetEditing({ catalog, references, bindings, enablement, rebinding }: EditingParts) {
  const { global, workspaces, listAll } = catalog;
  const drafts = createPresetDrafts(catalog);

  // Searches the workspace's stored presets and not `listAll`, so a switched-off one is found too,
  // and the result carries no computed `enabledInWorkspace` that could end up in a file.
  function ownIn(slug: string, presetId: string, refusal: string): AgentPreset {
    const preset = workspaces.read(slug).config.presets.find(({ id }) => id === presetId);
    if (!preset) throw notFound(`${refusal}: ${presetId}`);
    return preset;
  }
  function globalOne(presetId: string): AgentPreset {
    const preset = global.read().presets.find(({ id }) => id === presetId);
    if (!preset) throw notFound(`全局预设不存在: ${presetId}`);
    return preset;
  }
  const replaced = (presets: readonly AgentPreset[], next: AgentPreset) =>
    presets.map((preset) => (preset.id === next.id ? next : preset));

  // `origin` is spread last, over the finished preset, because its fields are set beside the draft
  // and not through it. The list is extended inside the write, from the presets handed to the
  // callback.
  async function createIn(slug: string, input: PresetCreateInput, origin?: object): Promise<AgentPreset> {
    const preset = { ...drafts.made(input, { scope: "workspace", workspaceSlug: slug }), ...origin };
    await workspaces.write(slug, "createPreset", ({ presets }) => ({ presets: [...presets, preset] }));
    console.info(`[Agent 预设] 已创建预设: ${slug}/${preset.name} (${preset.id})`);
    return preset;
  }

  /** The copy stays derived when its source is. */
  function copyIn(slug: string, sourceId: string, name?: string): Promise<AgentPreset> {
    // Built-in, global and switched-off presets can all be sources. The base reference is passed
    // on explicitly, which keeps the copy derived, and the new name stands last so that it wins
    // over the draft's.
    const source = listAll(slug).find(({ id }) => id === sourceId);
    if (!source) throw notFound(`源预设不存在: ${sourceId}`);
    const { basePresetReference } = source;
    return createIn(slug, { ...toPresetDraft(source), basePresetReference, name: nameOfCopy(name, source) });
  }

  /** As the source works now: later changes of it do not reach the copy. */
  function freezeInto(slug: string, given: PresetReference, name?: string): Promise<AgentPreset> {
    // Resolving merges in what the bases give. The base id is then left out, since the copy
    // already holds the result and must not inherit a second time.
    const reference = checkedReference(given, slug);
    const source = catalog.resolve(reference, slug);
    const { basePresetId: _, ...draft } = toPresetDraft(source);
    return createIn(
      slug,
      { ...draft, name: nameOfCopy(name, source) },
      {
        sourcePresetId: source.id,
        sourcePresetScope: source.scope ?? reference.presetScope,
        sourceVersion: source.version,
        copiedAt: Date.now(),
      },
    );
  }

  /** In the place of the one with its id. `next` gets what lies there now. */
  async function exchangeIn(
    slug: string,
    presetId: string,
    next: (preset: AgentPreset) => AgentPreset,
  ): Promise<AgentPreset> {
    // Filled inside the write, so that `next` works on the preset found there and not on an
    // earlier reading. An unknown id throws in the callback, hence the variable is set whenever
    // the write succeeds.
    let exchange: { former: AgentPreset; changed: AgentPreset } | undefined;
    await workspaces.write(slug, "updatePreset", ({ presets }) => {
      const former = presets.find(({ id }) => id === presetId);
      if (!former) throw notFound(`预设不存在: ${presetId}`);
      exchange = { former, changed: next(former) };
      return { presets: replaced(presets, exchange.changed) };
    });
    // Comes after the write, so a failed one leaves the sessions' modes alone. Both versions are
    // needed: sessions whose mode no longer matches the former one are skipped.
    bindings.letModesFollow(exchange!.former, exchange!.changed, slug);
    return exchange!.changed;
  }

  async function updateIn(slug: string, presetId: string, updates: PresetUpdate): Promise<AgentPreset> {
    refuseBuiltin(presetId);
    return exchangeIn(slug, presetId, (preset) => drafts.changed(preset, updates, slug));
  }

  /** As it was, in the place of what it has become. */
  const restoreIn = (slug: string, former: AgentPreset) => exchangeIn(slug, former.id, () => former);

  // Drafts are moved after the removal, when the deleted preset can no longer be picked as their
  // new default. Passing the preset along also moves those drafts that were still on it.
  async function deleteIn(slug: string, presetId: string): Promise<void> {
    refuseBuiltin(presetId);
    if (!slug) throw new PresetResolutionError("PRESET_WORKSPACE_REQUIRED", "删除工作区预设需要工作区");
    const preset = ownIn(slug, presetId, "预设不存在");
    await removeIn(slug, preset);
    bindings.letDraftsFollow({ slug, preset });
  }

  // Shared by deletion and promotion. Both refusals come before the write, so a preset that is in
  // use or serves as a base stays untouched. The default is adjusted in the same write that drops
  // the preset, so the two cannot drift apart.
  async function removeIn(slug: string, preset: AgentPreset): Promise<void> {
    const reference = presetReferenceTo(preset);
    enablement.refuseWhileUsed(reference, () => true, "预设仍被会话或自动任务引用，请先改绑");
    references.refuseWhileBase(reference);
    await workspaces.write(slug, "deletePreset", ({ presets }) => ({
      ...enablement.withoutDefault(slug, reference),
      presets: presets.filter(({ id }) => id !== preset.id),
    }));
  }

  /** Another workspace's, as a preset of this one's own. */
  function takeOver(slug: string, sourceSlug: string, presetId: string): Promise<AgentPreset> {
    // The source is made portable with its own workspace's slug, because its bases can only be
    // resolved from there.
    const source = ownIn(sourceSlug, presetId, "源工作区中不存在自定义预设");
    return createIn(slug, drafts.portable(source, sourceSlug));
  }

  /** For a session that goes there. What the workspace offers already, or got with an earlier one, is not made anew. */
  async function carryInto(slug: string, sourceSlug: string | undefined, reference: PresetReference) {
    // A global or built-in preset that is offered here keeps its reference. Otherwise the contents
    // are compared in portable form: a second session from the same workspace finds the copy made
    // for the first, as long as both still say the same and the copy is switched on. The source
    // itself may be switched off.
    const isIt = (preset: AgentPreset) => isSamePreset(presetReferenceTo(preset), reference);
    const offered = listAll(slug).filter(isUsable);
    if (reference.presetScope !== "workspace" && offered.some(isIt)) return reference;
    const source = listAll(sourceSlug).find(isIt);
    if (!source) throw notFound(`预设不存在: ${reference.presetId}`);
    const draft = drafts.portable(source, sourceSlug);
    const same = offered.find((preset) => isDeepStrictEqual(drafts.portable(preset, slug), draft));
    return presetReferenceTo(same ?? (await createIn(slug, draft)), slug);
  }

  // Leaving out `onlyFor` stores no limit, so the preset is offered to every workspace that has
  // not disabled it. An empty list is stored as a limit and offers it nowhere. Repeated slugs are
  // kept once.
  function createGlobal(input: PresetCreateInput, onlyFor?: readonly string[]): AgentPreset {
    const preset = drafts.made(input, { scope: "user-global" });
    global.change(({ presets, workspaceScopes }) => ({
      presets: [...presets, preset],
      ...(onlyFor && { workspaceScopes: { ...workspaceScopes, [preset.id]: [...new Set(onlyFor)] } }),
    }));
    return preset;
  }

  // No slug is passed on: a global preset cannot take a workspace's preset as its base, and
  // sessions of all workspaces are looked at for the new mode.
  function updateGlobal(presetId: string, updates: PresetUpdate): AgentPreset {
    refuseBuiltin(presetId);
    const former = globalOne(presetId);
    const changed = drafts.changed(former, updates, undefined);
    global.change(({ presets }) => ({ presets: replaced(presets, changed) }));
    bindings.letModesFollow(former, changed, undefined);
    return changed;
  }

  // The checks run from the cheapest fact to the widest: scope, existence, users, then presets
  // built on it. When users block the deletion, the report travels with the error so that the
  // caller can show them.
  function deleteGlobal(given: PresetReference): void {
    const reference = checkedReference(given, undefined);
    const { presetId, presetScope } = reference;
    if (presetScope !== "user-global") {
      throw new PresetResolutionError("PRESET_READ_ONLY", "只有 user-global 预设可以删除");
    }
    globalOne(presetId);
    const report = references.reportOn(reference);
    if (!report.canDelete) {
      const message = "预设仍被工作区有效引用，请先解除或改绑";
      throw new PresetResolutionError("PRESET_DELETE_BLOCKED", message, report);
    }
    references.refuseWhileBase(reference);
    removeGlobal(presetId);
  }

  // The preset's limit goes in the same change, so no entry is left behind for an id that no
  // longer exists.
  const removeGlobal = (presetId: string) =>
    global.change(({ presets, workspaceScopes: { [presetId]: _, ...workspaceScopes } }) => ({
      presets: presets.filter(({ id }) => id !== presetId),
      workspaceScopes,
    }));

  /** One that says the same is taken: it may be what a promotion has left that was cut off with the program. */
  function globalOneLike(draft: PresetCreateInput, targetSlugs: readonly string[], undo: Undo): AgentPreset {
    // The undo depends on what was done. A newly made preset is removed again, while a reused one
    // only gets its former limit back. With a limit of ["a"] and targets ["a", "b"], it becomes
    // ["a", "b"] and the undo restores ["a"]. A reused one without a limit needs no widening.
    const { presets, workspaceScopes } = global.read();
    const same = presets.find((one) => isDeepStrictEqual(drafts.portable(one, undefined), draft));
    const made = same ?? createGlobal(draft, targetSlugs);
    if (!same) undo(() => removeGlobal(made.id));
    else if (Object.hasOwn(workspaceScopes, same.id)) {
      const former = workspaceScopes[same.id]!;
      undo(() => enablement.limitTo(same.id, former));
      enablement.limitTo(same.id, [...new Set([...former, ...targetSlugs])]);
    }
    return made;
  }

  /** The workspace's sessions go on under the new preset, which says the same. Where it is not offered they stay. */
  async function promote(slug: string, presetId: string, targetSlugs: readonly string[], keepsCopy: boolean) {
    const preset = ownIn(slug, presetId, "工作区预设不存在");
    const own = presetReferenceTo(preset, slug);
    const isOffered = targetSlugs.includes(slug);
    // Users in this workspace can be moved only if the new preset is offered here. Promoting from
    // "a" to ["a", "b"] therefore lets users in "a" pass, while with ["b"] alone any user blocks
    // it. This is settled before anything is changed.
    if (!keepsCopy) {
      references.refuseWhileBase(own);
      const advice = "请让当前工作区也在生效范围内，或选择保留原工作区能力";
      const staysUsed = ({ workspaceSlug }: PresetReferenceBlocker) => !isOffered || workspaceSlug !== slug;
      enablement.refuseWhileUsed(own, staysUsed, `「${preset.name}」仍被会话或自动任务使用。${advice}`);
    }
    // The order matters: the global preset must exist before users are bound to it, and they must
    // be moved before `removeIn`, which refuses while anyone still uses the old one.
    const promoted = await allOrNothing("预设提升失败", async (undo) => {
      const made = globalOneLike(drafts.portable(preset, slug), targetSlugs, undo);
      if (isOffered) {
        const { blockers } = references.reportOn(own);
        const ofWorkspace = blockers.filter(({ workspaceSlug }) => workspaceSlug === slug);
        await rebinding.moveUsers(slug, ofWorkspace, presetReferenceTo(made), undo);
      }
      // A kept copy is switched off unless somebody still works with it, as when the new preset is
      // not offered here and nobody was moved.
      if (!keepsCopy) await removeIn(slug, preset);
      else if (!references.isWorkedWith(own)) await enablement.setOwnEnabled(slug, presetId, false);
      return made;
    });
    // With the workspace's own gone, a failure must not take the global one away as well.
    if (!keepsCopy) bindings.letDraftsFollow({ slug, preset });
    return promoted;
  }

  // `previewOf` gives the changed preset without storing it, yet throws for a base that cannot be
  // resolved, just as a real update would.
  return {
    createIn,
    copyIn,
    freezeInto,
    takeOver,
    carryInto,
    updateIn,
    restoreIn,
    deleteIn,
    createGlobal,
    updateGlobal,
    deleteGlobal,
    promote,
    portable: drafts.portable,
    previewOf: drafts.changed,
  };
}
