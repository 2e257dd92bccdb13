/** The folders of the workspaces that the application keeps itself, one for each slug under one root. */
import { existsSync, lstatSync, readdirSync, readFileSync, renameSync, rmSync } from "node:fs";
import { join } from "node:path";
import { isDeepStrictEqual } from "node:util";
import { removePatiently } from "@riziro/desktop/files";
import { atomicWriteFileSync, ensureFolder } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import type { AgentWorkspace } from "@riziro/shared/messages";
import { assertSafePathSegment, isSafePathSegment } from "@riziro/shared/paths";
import { earlierSessionsIn, takeInEarlierFolders } from "./earlier-folders";

export function createManagedFolders(root: string) {
  const pathOf = (slug: string) => join(root, assertSafePathSegment(slug, "workspaceSlug"));

  /** The workspace's entry in the list, in case that is lost or an older one comes back. Projects have a folder for it too. */
  const noteOf = (slug: string) => join(pathOf(slug), "workspace.json");

  function noteIn(slug: string): AgentWorkspace | undefined {
    try {
      const note: unknown = JSON.parse(readFileSync(noteOf(slug), "utf8"));
      const isNamed = isRecord(note) && typeof note.id === "string" && typeof note.name === "string";
      return isNamed ? { ...(note as unknown as AgentWorkspace), slug } : undefined;
    } catch {
      return undefined; // Nobody has noted it yet.
    }
  }

  /** A link may lead to anything of the person's. */
  function assertOwnFolder(slug: string): void {
    const folder = pathOf(slug);
    if (!isFolderOrMissing(root)) throw new Error("托管工作区根目录不安全");
    if (!isFolderOrMissing(folder)) throw new Error(`工作区目录不安全，已跳过删除: ${folder}`);
  }

  return {
    slugs: () => foldersIn(root),
    sessionIdsIn: (slug: string) => [
      ...foldersIn(join(root, slug, "sessions")),
      ...earlierSessionsIn(join(root, slug)),
    ],
    settle(slug: string): void {
      if (isSafePathSegment(slug)) takeInEarlierFolders(join(root, slug));
    },
    assertOwnFolder,
    noteIn,
    note(workspace: AgentWorkspace): void {
      if (isDeepStrictEqual(noteIn(workspace.slug), workspace)) return;
      try {
        assertOwnFolder(workspace.slug);
        atomicWriteFileSync(noteOf(workspace.slug), JSON.stringify(workspace, null, 2));
      } catch (error) {
        console.warn(`[Agent 工作区] 无法在工作区目录里记下它的名称 (${workspace.slug}):`, error);
      }
    },
    forget: (slug: string): void => rmSync(noteOf(slug), { force: true }),

    /** Nobody has a folder of that name, but for one that was made for a workspace which then was never listed. */
    isFree(slug: string): boolean {
      if (!existsSync(pathOf(slug))) return true;
      const found = readdirSync(pathOf(slug), { recursive: true, withFileTypes: true });
      return found.every((entry) => entry.isDirectory() || entry.parentPath === join(pathOf(slug), ".claude-plugin"));
    },

    prepare(slug: string): void {
      ensureFolder(join(pathOf(slug), "presets"));
      const manifest = join(pathOf(slug), ".claude-plugin", "plugin.json");
      if (existsSync(manifest)) return;
      atomicWriteFileSync(manifest, JSON.stringify({ name: `riziro-workspace-${slug}`, version: "1.0.0" }, null, 2));
    },

    async remove(slug: string): Promise<void> {
      assertOwnFolder(slug);
      await removePatiently(pathOf(slug));
    },

    /** Lists of the first version had it switched off. */
    enableSkillCreator(slug: string): void {
      try {
        const inactive = join(pathOf(slug), "skills-inactive", "skill-creator");
        const skills = join(pathOf(slug), "skills");
        if (!existsSync(inactive) || existsSync(join(skills, "skill-creator"))) return;
        ensureFolder(skills);
        renameSync(inactive, join(skills, "skill-creator"));
        console.info(`[Agent 工作区] 已为 ${slug} 启用 skill-creator`);
      } catch (error) {
        console.warn(`[Agent 工作区] 启用 skill-creator 失败 (${slug}):`, error);
      }
    },
  };
}

const isFolderOrMissing = (path: string) => lstatSync(path, { throwIfNoEntry: false })?.isDirectory() ?? true;

function foldersIn(path: string): string[] {
  if (!existsSync(path)) return [];
  return readdirSync(path, { withFileTypes: true }).flatMap((entry) => (entry.isDirectory() ? [entry.name] : []));
}
