/** Switches Skills on and off in one workspace. */
import { join } from "node:path";
import { ensureFolder, flushFolderSync, renamePatiently } from "@riziro/storage/files";
import { AWAITS_PERSON, identifySkill, type FoundSkillFolder } from "@riziro/storage/skills";
import { toSlugKey } from "@riziro/shared/paths";
import { isReplaced, isReplacementOf, type GlobalSkillOverride } from "@riziro/shared/skills";
import type { SkillStore, WorkspaceSkillFolder } from "./store";

/** The workspace's copy is what agents get there. */
export const replacedBy = (slug: string, id: string, before?: GlobalSkillOverride): GlobalSkillOverride => ({
  ...(isReplaced(before)
    ? before
    : { disabledReason: "replaced-by-workspace-copy", updatedAt: new Date().toISOString() }),
  enabled: false,
  replacementWorkspaceSkillSlug: slug,
  replacementWorkspaceSkillId: id,
});

/**
 * For who decides from outside of the workspace, and does not see what else is on there. On the workspace's own page the
 * person is asked whether both shall be on.
 */
export function setGlobalEnabledFromOutside(
  store: SkillStore,
  workspaceSlug: string,
  skillId: string,
  enabled: boolean,
): void {
  const key = toSlugKey(store.globals.find(skillId).slug);
  const before = store.workspaces.readWorkspaceSkillOverrides(workspaceSlug).globalSkills[skillId];
  const isCopy = ({ mark, copy }: WorkspaceSkillFolder) =>
    mark.sourceSkillId === skillId || isReplacementOf(skillId, before, copy);
  const active = store.foldersOf(workspaceSlug).filter(({ isActive }) => isActive);
  const namesake = active.find((each) => toSlugKey(each.slug) === key && !isCopy(each));
  if (enabled && namesake) {
    const { name } = store.workspaceOf(workspaceSlug);
    throw new Error(`工作区「${name}」有自己的同名 Skill「${namesake.slug}」，它优先生效。请先在那里停用它`);
  }
  setGlobalEnabled(store, workspaceSlug, skillId, enabled);
}

/** In force again it takes the place of its copy, which may hold the person's work and only rests from then on. */
function setGlobalEnabled(store: SkillStore, workspaceSlug: string, skillId: string, enabled: boolean): void {
  const { awaitsPerson } = store.globals.find(skillId);
  const before = store.workspaces.readWorkspaceSkillOverrides(workspaceSlug).globalSkills[skillId];
  if (enabled && isReplaced(before)) {
    const copy = store.foldersOf(workspaceSlug).find((each) => isReplacementOf(skillId, before, each.copy));
    if (copy?.isActive) moveSkill(store, workspaceSlug, copy, false);
  }
  store.setOverride(workspaceSlug, skillId, {
    ...(!enabled && isReplaced(before) && before),
    enabled,
    updatedAt: new Date().toISOString(),
  });
  if (enabled && awaitsPerson) {
    // Where it was off until now it stays so.
    store.workspaces.decideEverywhere(skillId, (_, decided) => decided[skillId] ?? AWAITS_PERSON);
    store.globals.settleMark(skillId, "awaitsPerson");
  }
}

/** Switches the workspace's own Skill with this name, or else the global one. */
export function toggleSkill(
  store: SkillStore,
  [workspaceSlug, skillSlug, enabled, globalId]: [string, string, boolean, string?],
): void {
  if (globalId) return setGlobalEnabled(store, workspaceSlug, globalId, enabled);
  const key = toSlugKey(skillSlug);
  const found = store.workspaces.skillFoldersOf(workspaceSlug).filter(({ slug }) => toSlugKey(slug) === key);
  const global = store.globals.list().find(({ slug }) => toSlugKey(slug) === key);
  if (found.length === 0 && globalId === undefined && global) {
    return setGlobalEnabled(store, workspaceSlug, global.skillId, enabled);
  }
  const folder = found.find(({ isActive }) => isActive !== enabled);
  if (!folder) throw new Error(`工作区 Skill 不存在: ${skillSlug}`);
  const { sourceSkillId, workspaceSkillId } = identifySkill(folder.path);
  moveSkill(store, workspaceSlug, folder, enabled);
  // Else both would be shown as on, and agents would go on with the global one.
  if (enabled && sourceSkillId && store.globals.list().some(({ skillId }) => skillId === sourceSkillId)) {
    store.setOverride(workspaceSlug, sourceSkillId, replacedBy(folder.slug, workspaceSkillId));
  }
}

export function moveSkill(store: SkillStore, workspaceSlug: string, folder: FoundSkillFolder, enabled: boolean): void {
  const { slug, path } = folder;
  assertPlaceFree(store, workspaceSlug, slug, enabled);
  const places = store.placesOf(workspaceSlug);
  const target = enabled ? places.active : places.inactive;
  ensureFolder(target);
  renamePatiently(path, join(target, slug));
  flushFolderSync(target);
  console.info(`[Agent 工作区] Skill ${enabled ? "启用" : "禁用"}: ${workspaceSlug}/${slug}`);
}

export function assertPlaceFree(store: SkillStore, workspaceSlug: string, slug: string, enabled: boolean): void {
  const key = toSlugKey(slug);
  const isTaken = store.workspaces
    .skillFoldersOf(workspaceSlug)
    .some((other) => other.isActive === enabled && toSlugKey(other.slug) === key);
  if (isTaken) throw new Error(`目标目录已存在同名 Skill: ${slug}`);
}
