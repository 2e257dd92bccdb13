/** Switches Skills on and off in one workspace. */
import { join } from "node:path";
import { ensureFolder, renamePatiently } from "@riziro/session-store/files";
import type { FoundSkillFolder } from "@riziro/session-store/skills";
import { toSlugKey } from "@riziro/shared/paths";
import type { SkillStore } from "./store";

/** The global Skill, whatever the workspace has in its place. */
export function setGlobalEnabled(store: SkillStore, workspaceSlug: string, skillId: string, enabled: boolean): void {
  store.globals.find(skillId);
  // Undefined while this workspace has no entry for the Skill.
  const before = store.workspaces.readWorkspaceSkillOverrides(workspaceSlug).globalSkills[skillId];
  // Its copy rests from now on, but would stand in again if the global one were switched off.
  const { disabledReason: _, ...kept } = before ?? {};
  // Switching on writes a bare entry with only the flag and the time, so earlier fields are
  // dropped; switching off carries them over, except the former reason.
  store.setOverride(workspaceSlug, skillId, {
    ...(enabled ? {} : kept),
    enabled,
    updatedAt: new Date().toISOString(),
  });
}

/** Its own Skill with this name, or else the global one. */
export function toggleSkill(
  store: SkillStore,
  [workspaceSlug, skillSlug, enabled, sourceSkillId]: [string, string, boolean, string?],
): void {
  // An empty string is no id and goes on to the lookup by name, but the check for undefined below
  // then keeps the global Skill out.
  if (sourceSkillId) return setGlobalEnabled(store, workspaceSlug, sourceSkillId, enabled);
  const key = toSlugKey(skillSlug);
  const found = store.workspaces.skillFoldersOf(workspaceSlug).filter(({ slug }) => toSlugKey(slug) === key);
  const global = store.globals.list().find(({ slug }) => toSlugKey(slug) === key);
  if (found.length === 0 && sourceSkillId === undefined && global) {
    return setGlobalEnabled(store, workspaceSlug, global.skillId, enabled);
  }
  // The same name may lie on both sides, active and inactive, so the one not yet in the wanted
  // state is taken. If there is none, the call fails.
  const folder = found.find(({ isActive }) => isActive !== enabled);
  if (!folder) throw new Error(`工作区 Skill 不存在: ${skillSlug}`);
  moveSkill(store, workspaceSlug, folder, enabled);
}

export function moveSkill(store: SkillStore, workspaceSlug: string, folder: FoundSkillFolder, enabled: boolean): void {
  const { slug, path } = folder;
  // Checked before anything is created or moved, so a refused switch leaves the disk as it was.
  assertPlaceFree(store, workspaceSlug, slug, enabled);
  const places = store.placesOf(workspaceSlug);
  const target = enabled ? places.active : places.inactive;
  ensureFolder(target);
  renamePatiently(path, join(target, slug));
  console.info(`[Agent 工作区] Skill ${enabled ? "启用" : "禁用"}: ${workspaceSlug}/${slug}`);
}

/**
 * `enabled` names the side to move to. A folder still on the other side therefore doesn't block
 * itself, while one whose slug has the same key does, even if spelled differently.
 */
export function assertPlaceFree(store: SkillStore, workspaceSlug: string, slug: string, enabled: boolean): void {
  const key = toSlugKey(slug);
  const isTaken = store.workspaces
    .skillFoldersOf(workspaceSlug)
    .some((other) => other.isActive === enabled && toSlugKey(other.slug) === key);
  if (isTaken) throw new Error(`目标目录已存在同名 Skill: ${slug}`);
}
