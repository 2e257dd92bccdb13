/**
 * Workspaces that are folders of the person's, and the sessions that travel with them. A project is foreign input: its
 * records enter through a list of allowed fields, no link is followed into `.riziro`, and its presets, its Skills and
 * what it names outside itself wait for the person's approval on this machine.
 */
import { isWithin } from "@riziro/storage/files";
import type { SessionIndexStore } from "@riziro/storage/sessions";
import { isProjectThere } from "@riziro/storage/workspaces";
import { createKeyedQueue, type KeyedQueue } from "@riziro/storage/work";
import type { AgentWorkspace, ProjectWorkspaceResult } from "@riziro/shared/messages";
import { version } from "../../../../../package.json";
import type { Announcements } from "../announcements";
import type { StoredAgentSession } from "../interface";
import { isFolder, projectSessionPath, type LogFiles } from "../log-files";
import type { Moves } from "../moves";
import type { SessionsPorts } from "../ports";
import type { Records } from "../records";
import type { Workspaces } from "../workspaces";
import { createProjectApprovals } from "./approvals";
import { createBinding } from "./binding";
import { importProjectSessions } from "./import";
import { copyOurs } from "./copy-ours";
import { createLayoutMigration } from "./layout-migration";
import type { Mirrors } from "./mirrors";
import { createRemovedProjects } from "./removed-projects";
import { flushSkeleton, ignoreInEveryBranch, keepFromGit, refillDocuments } from "./skeleton";

export type Projects = ReturnType<typeof createProjects>;

interface ProjectParts {
  index: SessionIndexStore;
  mirrors: Mirrors;
  workspaces: Workspaces;
  records: Records;
  logFiles: LogFiles;
  moves: Moves;
  announce: Announcements;
  isBeingDeleted(id: string): boolean;
  isRunning(id: string): boolean;
  otherWorkIn: SessionsPorts["locks"]["otherWorkIn"];
  /** In which moves and deletions take turns. */
  shifts: KeyedQueue;
  /** Ends their turns, and waits until what those said is stored. */
  bringToRest(sessionIds: string[]): Promise<void>;
  finishDeletions(workspaceId: string): Promise<void>;
  /** Those that have waited for a project's folder. */
  resumeDeletions(): void;
  /** What other features keep under the workspace's id, outside the project. */
  removeWorkspaceData(workspace: AgentWorkspace): Promise<void>;
}

export function createProjects(ports: SessionsPorts, parts: ProjectParts) {
  const { layout, windows } = ports;
  const { workspaces, records, mirrors, announce } = parts;
  const removed = createRemovedProjects(layout.agentWorkspacesDir, parts.index, workspaces);
  const binding = createBinding(layout.configDir, workspaces, removed);
  const settleLayout = createLayoutMigration({ layout, ...parts });
  const approvals = createProjectApprovals(layout.projectApprovalsPath, () => {
    windows.sendToAll("agent:capabilities-changed");
    windows.sendToAll("agent:workspace-files-changed");
  });
  const scans = createKeyedQueue();
  let isClosed = false;

  /** Brings the list and the project into step. Answers warnings: the project is open, whatever happens here. */
  function reconcile(id: string): Promise<string[]> {
    return scans.run("", async () => {
      const project = workspaces.get(id);
      if (isClosed || !isProjectThere(project?.rootPath)) return [];
      const warnings: string[] = [];
      const attempt = async (work: () => Promise<string[] | void>) => {
        try {
          warnings.push(...((await work()) ?? []));
        } catch (error) {
          console.warn(`[Agent 会话] 项目会话对账失败 (${project.rootPath}):`, error);
          warnings.push(`项目里的会话没有完全整理好：${(error as Error).message}`);
        }
      };
      parts.resumeDeletions();
      await attempt(async () => {
        refillDocuments(project.rootPath!, project.name, version);
        keepFromGit(project.rootPath!);
        await flushSkeleton(project.rootPath!);
      });
      await attempt(() => importProjectSessions(project, { ...parts, removed, presets: ports.presets }));
      await attempt(async () => (await settleLayout(project)).map((line) => `会话留在了原来的位置。${line}`));
      mirrors.writeMissing(id);
      return [...new Set(warnings)];
    });
  }

  async function withSessions(result: ProjectWorkspaceResult): Promise<ProjectWorkspaceResult> {
    await parts.moves.finishInterrupted();
    return { ...result, warnings: [...result.warnings, ...(await reconcile(result.workspace.id))] };
  }

  async function reconcileAll(): Promise<void> {
    if (parts.index.isReadOnly()) return;
    // A project that still lists a session which has moved away and was deleted would bring it back.
    mirrors.flush();
    for (const { id, rootPath } of workspaces.list()) if (rootPath) await reconcile(id);
  }

  /** What the person has approved there, and always allows there, was meant for the files of that folder. */
  function forgetApprovals({ id, rootPath }: Pick<AgentWorkspace, "id" | "rootPath">): void {
    approvals.forget(rootPath);
    const allowing = records.list(true).filter(({ workspaceId, grants }) => workspaceId === id && grants?.length);
    for (const session of allowing) records.update(session.id, { grants: [] }, { inPassing: true });
  }

  /** The project's sessions stay in the list, unseen, with all that only this machine knows of them. */
  async function remove(id: string, source: "remove" | "delete"): Promise<void> {
    workspaces.assertWritable();
    const project: AgentWorkspace = binding.project(id, "不能按项目移除");
    await workspaces.whileLeaving(id, async () => {
      await parts.bringToRest(records.list(true).flatMap((one) => (one.workspaceId === id ? one.id : [])));
      await parts.finishDeletions(id);
      forgetApprovals(project);
      mirrors.writeMissing(id);
      mirrors.flush();
      binding.unbind(project, source);
    });
    announce.manyChanged();
    // The project may never be opened again, and then nothing would remove these copies of the person's files.
    await parts
      .removeWorkspaceData(project)
      .catch((error: unknown) => console.warn(`[Agent 工作区] 清理已移除项目的数据失败 (${id}):`, error));
    // The project may have stood in the way of the same one at its new place.
    await reconcileAll();
  }

  async function relocate(id: string, rootPath: unknown): Promise<ProjectWorkspaceResult> {
    const { name, rootPath: oldRoot } = binding.project(id, "不能重新定位");
    const own = records.list(true).filter(({ workspaceId }) => workspaceId === id);
    const isThere = isProjectThere(oldRoot);
    // With its folder gone, a turn's messages wait for this very step.
    if (isThere && own.some((one) => parts.isRunning(one.id))) {
      throw new Error("项目里有会话正在运行，请停止后再重新定位");
    }
    const otherWork = own.map((one) => parts.otherWorkIn(one.id)).find((work) => work !== undefined);
    if (otherWork) throw new Error(otherWork.meanwhile);
    const newRoot = binding.checkedTarget(id, rootPath);
    const isElsewhere = newRoot !== oldRoot;
    if (!isThere && isElsewhere && !holdsAnyOf(own, newRoot)) {
      const place = oldRoot ? `。项目原来的位置是：${oldRoot}` : "";
      const advice =
        "请选择项目现在所在的文件夹；要使用这里的文件，请把它作为新项目打开。原来的文件夹找不回了，就移除这个项目，再从备份导入它的会话。";
      throw new Error(`这个文件夹里没有「${name}」的会话${place}。${advice}`);
    }

    let warnings: string[] = [];
    // The project has not been moved: the person has another copy of the files, such as a clone. Until all that is
    // ours is there too, the project stays where it is: nobody would look for the rest of it after a power cut.
    if (isThere && isElsewhere) {
      await workspaces.whileLeaving(id, async () => void (warnings = await copyOurs(oldRoot!, newRoot)));
    }
    const result = binding.relocate(id, newRoot);
    if (isElsewhere) forgetApprovals({ id, rootPath: oldRoot });
    return { ...result, warnings: [...result.warnings, ...warnings] };
  }

  return {
    approvals,
    /** The folder may have become a repository since it was opened, which does not know yet what never belongs to it. */
    followRepository(path: string): void {
      const project = workspaces.list().find(({ rootPath }) => rootPath && isWithin(rootPath, path));
      if (isProjectThere(project?.rootPath)) ignoreInEveryBranch(project.rootPath!);
    },
    isLost: removed.isLost,
    reconcile,
    reconcileAll,
    remove,
    close(): Promise<void> {
      isClosed = true;
      return scans.settled();
    },
    open: async (rootPath: unknown, name: unknown) => withSessions(binding.open(rootPath, name)),
    /** The project has come from another computer, and stays who it was there. */
    adopt: async (rootPath: string, name: string, former: Pick<AgentWorkspace, "id" | "slug">) =>
      withSessions(binding.open(rootPath, name, workspaces.identityOf(name, former))),
    create: async (rootPath: unknown, name: unknown) => withSessions(binding.create(rootPath, name)),
    relocate: async (id: string, rootPath: unknown) =>
      withSessions(await parts.shifts.run("", () => relocate(id, rootPath))),
  };
}

/** Also where there is nothing to hold: a draft has no messages, and the application keeps some sessions itself. */
function holdsAnyOf(sessions: readonly StoredAgentSession[], root: string): boolean {
  const inProject = sessions.filter(({ storageLayout, draft }) => storageLayout === "project" && !draft);
  return inProject.length === 0 || inProject.some(({ id }) => isFolder(projectSessionPath(root, id)));
}
