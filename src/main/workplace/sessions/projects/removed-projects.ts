/**
 * A removed project leaves its shared files under its slug and its sessions under its id. A note beside the former lets
 * its folder have both again, wherever it lies by then. Its captures are deleted, so the files of its earlier turns can
 * no longer be taken back.
 */
import { readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { atomicWriteFileSync } from "@riziro/storage/files";
import type { SessionIndexStore } from "@riziro/storage/sessions";
import { isRecord } from "@riziro/shared";
import type { AgentWorkspace } from "@riziro/shared/messages";
import type { StoredAgentSession } from "../interface";
import { isFolder, PROJECT_FOLDER, PROJECT_LOG } from "../log-files";
import type { Workspaces } from "../workspaces";

export type RemovedProjects = ReturnType<typeof createRemovedProjects>;
type RemovedProject = Pick<AgentWorkspace, "id" | "slug" | "rootPath"> & Partial<Pick<AgentWorkspace, "name">>;

const NOTE = "removed-project.json";

export function createRemovedProjects(workspacesDir: string, index: SessionIndexStore, workspaces: Workspaces) {
  const noteOf = (slug: string) => join(workspacesDir, slug, NOTE);

  function read(slug: string): RemovedProject | [] {
    try {
      const note: unknown = JSON.parse(readFileSync(noteOf(slug), "utf8"));
      if (!isRecord(note) || typeof note.id !== "string") return [];
      const isFree = !workspaces.get(note.id) && !workspaces.findBySlug(slug);
      const { id, name } = note;
      return isFree ? { id, slug, rootPath: String(note.rootPath), ...(typeof name === "string" && { name }) } : [];
    } catch {
      return [];
    }
  }

  const removedProjects = () => workspaces.slugsOnDisk().flatMap(read);

  /** The folder is an older copy of the project, as far as this session goes. */
  function isBehind(root: string, { rootPath }: RemovedProject, { id }: StoredAgentSession): boolean {
    const [here, there] = [root, rootPath!].map((folder) =>
      statSync(join(folder, PROJECT_FOLDER, "sessions", id, PROJECT_LOG), { throwIfNoEntry: false }),
    );
    return (there?.size ?? 0) > (here?.size ?? 0);
  }

  return {
    /** The session's removed project is still there, and the session went on in it. */
    isNewerElsewhere(session: StoredAgentSession, root: string): boolean {
      const { workspaceId } = session;
      if (!workspaceId || workspaces.get(workspaceId)) return false;
      const project = removedProjects().find(({ id }) => id === workspaceId);
      return project !== undefined && isBehind(root, project, session);
    },
    /** The session was in a removed project, and that folder has it no more: it can only come back from a backup. */
    isLost({ id, workspaceId, storageLayout }: StoredAgentSession): boolean {
      if (storageLayout !== "project" || !workspaceId || workspaces.get(workspaceId)) return false;
      const project = removedProjects().find((one) => one.id === workspaceId);
      return !isFolder(project && join(project.rootPath!, PROJECT_FOLDER, "sessions", id));
    },
    remember({ id, slug, rootPath, name }: AgentWorkspace): void {
      atomicWriteFileSync(noteOf(slug), JSON.stringify({ id, rootPath, name }));
    },

    /** A removed project is known by its sessions. Only one that had none is known by its place. */
    findAt(root: string): RemovedProject | undefined {
      const removed = removedProjects();
      const sessionsOf = ({ id }: RemovedProject) => index.list(true).filter(({ workspaceId }) => workspaceId === id);
      const isHeld = (project: RemovedProject) => (session: StoredAgentSession) =>
        isFolder(join(root, PROJECT_FOLDER, "sessions", session.id)) && !isBehind(root, project, session);
      return (
        removed.find((project) => sessionsOf(project).some(isHeld(project))) ??
        removed.find((project) => project.rootPath === root && sessionsOf(project).length === 0)
      );
    },
  };
}
