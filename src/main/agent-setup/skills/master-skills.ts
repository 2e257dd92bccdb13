/** The default Skills as earlier versions kept them, for reading: global Skills have taken their place. */
import { readdirSync, statSync } from "node:fs";
import { join } from "node:path";
import type { PageMessages } from "@riziro/desktop";
import { isReplacementName } from "@riziro/session-store/files";
import {
  describeSkill,
  hashSkillFiles,
  isSkillFolder,
  openSyncState,
  parseSkillVersion,
  readSkillText,
  resolveInsideDirectory,
} from "@riziro/session-store/skills";
import type { MasterSkillSnapshot, MasterSkillSummary, SkillConflict } from "@riziro/shared/messages";
import type { SkillStore } from "./store";

export function registerMasterSkillHandlers(messages: PageMessages, store: SkillStore): void {
  const { defaultSkillsDir, defaultSkillsHistoryDir } = store.ports.layout;

  function masterAt(slug: string): string {
    // The slug comes from a page, so it is resolved against the folder of default Skills before
    // the disk is looked at.
    const path = resolveInsideDirectory(defaultSkillsDir, slug, "Skill slug");
    if (!isSkillFolder(path)) throw new Error(`元 Skill 不存在: ${slug}`);
    return path;
  }

  // A Skill without a history folder has no snapshots. The time of each is its folder's
  // modification time, not a stored date.
  const snapshotsOf = (slug: string): MasterSkillSnapshot[] =>
    skillFoldersIn(resolveInsideDirectory(defaultSkillsHistoryDir, slug, "Skill slug")).map((path) => ({
      snapshotId: describeSkill(path).slug,
      version: parseSkillVersion(path),
      createdAt: statSync(path).mtime.toISOString(),
    }));

  // Counts, over all Skill workspaces, the folders marked as copies of a master. A mark without
  // masterSlug counts under the folder's own slug: two folders marked for "a" and one unnamed copy
  // in a folder "a" give 3.
  function countCopies(): Map<string, number> {
    const slugs = store.workspaces
      .listSkillWorkspaceSlugs()
      .flatMap((workspaceSlug) =>
        store
          .foldersOf(workspaceSlug)
          .flatMap(({ slug, mark }) => (mark.sourceKind === "master" ? (mark.masterSlug ?? slug) : [])),
      );
    return new Map([...Map.groupBy(slugs, (slug) => slug)].map(([slug, copies]) => [slug, copies.length]));
  }

  messages.handle("skill-master:list", (): MasterSkillSummary[] => {
    // Counted once for the whole list, since it walks through every workspace.
    const copies = countCopies();
    const baselines = openSyncState(defaultSkillsDir).read().value;
    return skillFoldersIn(defaultSkillsDir).map((path) => {
      // The order of the spread below matters: frontmatter may replace the name, but never the
      // slug or the version.
      const { slug, version, frontmatter } = describeSkill(path);
      // Versions are compared, not contents: a baseline of 1.0.0 against 1.0.1 counts as modified,
      // an edit that keeps the version does not. Without a baseline the Skill counts as
      // unmodified.
      const baseline = baselines.get(slug)?.bundledVersion;
      return {
        name: slug,
        ...frontmatter,
        slug,
        version,
        userModified: baseline !== undefined && baseline !== version,
        syncedWorkspaceCount: copies.get(slug) ?? 0,
        versionCount: snapshotsOf(slug).length,
      };
    });
  });
  messages.handle("skill-master:read", (_, slug) => readSkillText(masterAt(slug)));
  messages.handle("skill-master:list-history", (_, slug) => snapshotsOf(slug));

  messages.handle("skill-master:detect-conflict", async (_, workspaceSlug, skillSlug): Promise<SkillConflict> => {
    const copy = store.foldersOf(workspaceSlug).find(({ slug }) => slug === skillSlug);
    const isCopy = copy?.mark.sourceKind === "master";
    const master = isCopy && resolveInsideDirectory(defaultSkillsDir, copy.mark.masterSlug ?? copy.slug, "Skill slug");
    // A Skill that is no master's copy, or whose master is gone, has nothing to conflict with.
    if (!master || !isSkillFolder(master)) return { hasConflict: false, changedFiles: [] };
    const [before, now] = await Promise.all([hashSkillFiles(master), hashSkillFiles(copy.path)]);
    // Names from both sides are needed: a file that only the copy has gives undefined on the
    // master's side, which differs from its hash, so it is listed as changed.
    const names = [...new Set([...before.keys(), ...now.keys()])];
    const changedFiles = names.filter((name) => before.get(name) !== now.get(name));
    return { hasConflict: changedFiles.length > 0, changedFiles };
  });

  // The names stay registered, so a page that still calls them gets an error saying where to go
  // instead; nothing is written.
  for (const name of ["skill-master:save", "skill-master:rename-meta", "skill-master:rollback"] as const) {
    messages.handle(name, () => {
      throw new Error("旧元 Skill 写接口已停用，请通过全局 Skill 体系复制后编辑");
    });
  }
  messages.handle("skill-master:sync-to-workspaces", () => {
    throw new Error("旧元 Skill 同步接口已停用，请使用全局 Skill 的工作区副本功能");
  });
}

function skillFoldersIn(folder: string): string[] {
  // Only a missing folder is treated as empty; other failures of statSync still throw.
  const isThere = statSync(folder, { throwIfNoEntry: false })?.isDirectory();
  return (isThere ? readdirSync(folder) : [])
    .filter((name) => !isReplacementName(name))
    .map((name) => join(folder, name))
    .filter(isSkillFolder);
}
