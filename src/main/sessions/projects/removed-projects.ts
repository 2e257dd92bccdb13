/**
 * A removed project leaves its shared files under its slug and its sessions under its id. A note beside the former lets
 * its folder have both again, wherever it lies by then. Its captures are deleted, so the files of its earlier turns can
 * no longer be taken back.
 */
import { readFileSync, statSync } from "node:fs";
import { join } from "node:path";
import { atomicWriteFileSync } from "@riziro/session-store/files";
import type { SessionIndexStore } from "@riziro/session-store/sessions";
import { isRecord } from "@riziro/shared";
import type { AgentWorkspace } from "@riziro/shared/messages";
import type { StoredAgentSession } from "../interface";
import { isFolder, PROJECT_FOLDER, PROJECT_LOG } from "../log-files";
import type { Workspaces } from "../workspaces";

export type RemovedProjects = ReturnType<typeof createRemovedProjects>;
type RemovedProject = Pick<AgentWorkspace, "id" | "slug" | "rootPath">;

const NOTE = "removed-project.json";

export function createRemovedProjects(workspacesDir: string, index: SessionIndexStore, workspaces: Workspaces) {
  const noteOf = (slug: string) => join(workspacesDir, slug, NOTE);

  function read(slug: string): RemovedProject | [] {
    try {
      const note: unknown = JSON.parse(readFileSync(noteOf(slug), "utf8"));
      if (!isRecord(note) || typeof note.id !== "string") return [];
      const isFree = !workspaces.get(note.id) && !workspaces.findBySlug(slug);
      return isFree ? { id: note.id, slug, rootPath: String(note.rootPath) } : [];
    } catch {
      return [];
    }
  }

  /** The folder is an older copy of the project that this session was left with. */
  function isNewerElsewhere(
    { id, workspaceId }: Pick<StoredAgentSession, "id" | "workspaceId">,
    root: string,
  ): boolean {
    if (!workspaceId || workspaces.get(workspaceId)) return false;
    const project = workspaces
      .slugsOnDisk()
      .flatMap(read)
      .find((one) => one.id === workspaceId);
    if (!project || project.rootPath === root) return false;
    const [there, here] = [project.rootPath!, root].map((folder) =>
      statSync(join(folder, PROJECT_FOLDER, "sessions", id, PROJECT_LOG), { throwIfNoEntry: false }),
    );
    return (there?.size ?? 0) > (here?.size ?? 0);
  }

  return {
    isNewerElsewhere,
    remember({ id, slug, rootPath }: AgentWorkspace): void {
      atomicWriteFileSync(noteOf(slug), JSON.stringify({ id, rootPath }));
    },

    /** It is known by its sessions. Only one that had none is known by its place. */
    findAt(root: string): RemovedProject | undefined {
      const removed = workspaces.slugsOnDisk().flatMap(read);
      const sessionsOf = ({ id }: RemovedProject) => index.list(true).filter(({ workspaceId }) => workspaceId === id);
      const isHeld = ({ id, workspaceId }: StoredAgentSession) =>
        isFolder(join(root, PROJECT_FOLDER, "sessions", id)) && !isNewerElsewhere({ id, workspaceId }, root);
      return (
        removed.find((project) => sessionsOf(project).some(isHeld)) ??
        removed.find((project) => project.rootPath === root && sessionsOf(project).length === 0)
      );
    },
  };
}
