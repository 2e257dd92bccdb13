/** A folder of the person's becomes a workspace, and stays theirs: all that is ours lies in its hidden folder. */
import { basename } from "node:path";
import { isProjectThere } from "@riziro/storage/workspaces";
import type { AgentWorkspace, ProjectWorkspaceResult } from "@riziro/shared/messages";
import { version } from "../../../../../package.json";
import type { Workspaces } from "../workspaces";
import { ProjectWorkspaceError } from "./error";
import { readProjectManifest, textIn, whyReadOnly } from "./manifest";
import type { RemovedProjects } from "./removed-projects";
import { probeProjectWritable, validateProjectRootPath } from "./root-path";
import { ensureProjectSkeleton, isLaidAside, removeCreated } from "./skeleton";

/**
 * Counted in UTF-16 units, as `slice` counts.
 */
const LONGEST_NAME = 100;

export function createBinding(configRoot: string, workspaces: Workspaces, removed: RemovedProjects) {
  // Compares paths as plain strings, so it is given only what `checked` has answered.
  const boundTo = (root: string) => workspaces.list().find(({ rootPath }) => rootPath === root);

  // A list that cannot be written has to stop the work here, before the folder gets a skeleton
  // that no entry would point to.
  function checked(rootPath: unknown): string {
    workspaces.assertWritable();
    return validateProjectRootPath(rootPath, configRoot);
  }

  // Lays out the folder and answers what it had to create, which `open` needs for taking it back.
  // The manifest's own name goes before the fallback.
  function furnish(root: string, fallbackName: string) {
    const manifest = readProjectManifest(root);
    // The name stands in prompts and lists, and comes from whoever wrote the manifest.
    const name = (textIn(manifest?.name) ?? fallbackName)
      .replace(/[\p{Cc}\p{Bidi_Control}]+/gu, " ")
      .slice(0, LONGEST_NAME);
    // A read-only project still opens: the reason travels as a warning, not as an error.
    const warning = whyReadOnly(manifest);
    const created = ensureProjectSkeleton(root, { name, version, manifest });
    return { name, created, warnings: warning ? [warning] : [] };
  }

  // A folder that is already bound keeps its entry, name included, and gets at most missing parts
  // of its skeleton; any other gets a new entry. `created` in the answer tells of the entry, not
  // of files.
  function open(rootPath: unknown, givenName?: unknown, former?: Pick<AgentWorkspace, "id" | "slug">) {
    const root = checked(rootPath);
    const known = boundTo(root);
    // This has to come before `furnish`: a skeleton laid into the empty place of an unconnected
    // disk would pass for the project.
    if (known && !isProjectThere(root)) return { workspace: known, created: false, ...emptied(known) };
    if (known && isLaidAside(root)) return { workspace: known, created: false, warnings: [] };
    const { name, created, ...news } = furnish(root, textIn(givenName) ?? basename(root));
    if (known) {
      console.info(`[Agent 工作区] 已识别 Riziro 项目（复用既有绑定）: ${known.name} (${root})`);
      return { workspace: known, created: false, ...news };
    }
    try {
      // An identity handed in goes first, then the one remembered for this folder, so that
      // sessions still listed under the old id belong to it again.
      const workspace = workspaces.addProject(name, root, former ?? removed.findAt(root));
      console.info(`[Agent 工作区] 已绑定项目工作区: ${name} (${root})，本次补建 ${created.length} 项`);
      return { workspace, created: true, ...news };
    } catch (error) {
      // Takes back only what this call has made; whatever lay in the folder before stays.
      removeCreated(created);
      console.error(`[Agent 工作区] 写入项目索引失败，已回滚本次新建骨架 (${root}):`, error);
      throw error;
    }
  }

  // `refusal` ends the sentence that the person reads, so it names what the caller was about to
  // do.
  function project(id: string, refusal: string): AgentWorkspace {
    const workspace = workspaces.get(id);
    if (!workspace) throw new ProjectWorkspaceError("workspace-not-found", `项目工作区不存在：${id}`);
    if (workspace.storageMode === "project") return workspace;
    throw new ProjectWorkspaceError("not-a-project-workspace", `「${workspace.name}」不是项目模式工作区，${refusal}`);
  }

  return {
    open,
    project,

    // Stricter than `open`: a bound folder is refused instead of answered, and writing is tried
    // out before anything is laid there.
    create(rootPath: unknown, name?: unknown): ProjectWorkspaceResult {
      const root = checked(rootPath);
      const known = boundTo(root);
      if (known) throw new ProjectWorkspaceError("already-bound", `该文件夹已绑定为项目「${known.name}」：${root}`);
      probeProjectWritable(root);
      return open(root, name);
    },

    /** The folder itself, when the project can go there. */
    checkedTarget(id: string, rootPath: unknown): string {
      const root = checked(rootPath);
      const other = boundTo(root);
      // The project's own folder passes, so relocating to the same place is allowed and just
      // furnishes it again.
      if (!other || other.id === id) return root;
      throw new ProjectWorkspaceError("already-bound", `该目录已绑定为项目「${other.name}」，不能重复绑定：${root}`);
    },

    /** It keeps the name that it has here: the one in its folder may be that from before the person has changed it. */
    relocate(id: string, root: string): ProjectWorkspaceResult {
      // The mark of a lost path is dropped, since the entry gets a path again below.
      const { degradedFromProject: _, ...old } = project(id, "不能重新定位");
      const { name } = old;
      const { warnings } = furnish(root, name);
      const workspace = { ...old, rootPath: root, updatedAt: Date.now() };
      // Comes after `furnish`: if that throws, the entry still points to the old folder.
      workspaces.replace(workspace);
      console.info(`[Agent 工作区] 已重新定位项目工作区（保留 id/slug）: ${name} ${old.rootPath ?? "(无)"} → ${root}`);
      return { workspace, created: false, warnings };
    },

    /** Only the entry goes. */
    unbind(workspace: AgentWorkspace, source: "remove" | "delete"): void {
      const { id, name, slug, degradedFromProject } = workspace;
      // Remembered before it is dropped: a failure between the two leaves an entry too many, not
      // an identity lost.
      removed.remember(workspace);
      workspaces.drop(id);
      const note = degradedFromProject ? "（索引已损坏：缺少 rootPath，仅删索引）" : "";
      console.info(
        `[Agent 工作区] 已移除项目工作区（仅索引，未触碰磁盘，来源: ${source}）${note}: ${name} (slug: ${slug})`,
      );
    },
  };
}

/** What is written there is out of sight as soon as the disk is back. */
const emptied = ({ name }: AgentWorkspace) => ({
  warnings: [
    `「${name}」的文件夹现在是空的，可能是它所在的磁盘没有连接。连接后即可继续；要从空文件夹重新开始，请在它的菜单里选择“重新定位”。`,
  ],
});
