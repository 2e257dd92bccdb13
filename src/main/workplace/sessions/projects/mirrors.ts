/** Each project keeps a copy of its sessions' records, from which the list is filled wherever the project is opened. */
import { existsSync, readdirSync } from "node:fs";
import type { SessionIndexStore } from "@riziro/storage/sessions";
import { isProjectThere } from "@riziro/storage/workspaces";
import type { StoredAgentSession } from "../interface";
import { isFolder, PROJECT_MIRROR, projectPath, projectSessionPath } from "../log-files";
import type { Workspaces } from "../workspaces";
import { PROJECT_INDEX, projectDocument } from "./held-sessions";

export type Mirrors = ReturnType<typeof createMirrors>;

/** A project's index only repeats its sessions' own records, so many changes share one write. */
const INDEX_DELAY_MS = 1000;

export function createMirrors(central: SessionIndexStore, workspaces: Pick<Workspaces, "get">) {
  /** The ids of the workspaces whose index is behind. */
  const behind = new Set<string>();
  let timer: NodeJS.Timeout | undefined;

  /** The list has the change, whatever the project says to it. */
  function inProject(workspaceId: string | null | undefined, what: string, work: (root: string) => void): void {
    try {
      const root = workspaceId ? workspaces.get(workspaceId)?.rootPath : undefined;
      if (isProjectThere(root)) work(root);
    } catch (error) {
      console.warn(`[Agent 会话] 写入项目会话${what}失败 (${workspaceId}):`, error);
    }
  }

  /** A record alone would bring a session back, empty, to the machine on which it was deleted. */
  const isGone = (root: string, { id, storageLayout }: StoredAgentSession) =>
    storageLayout === "project" && !isFolder(projectSessionPath(root, id));

  function writeRecord(whole: StoredAgentSession, isNewThere = false): void {
    const { piFileCheckpoints: _, piEntryBindings: __, ...session } = whole;
    inProject(session.workspaceId, "镜像", (root) => {
      if (isNewThere || !isGone(root, whole)) projectDocument(root, [session.id, PROJECT_MIRROR]).write(session);
    });
  }

  function flush(): void {
    clearTimeout(timer);
    timer = undefined;
    for (const id of behind) {
      inProject(id, "索引", (root) => {
        const there = new Set(
          isFolder(projectPath(root, "sessions")) ? readdirSync(projectPath(root, "sessions")) : [],
        );
        const isThere = (one: StoredAgentSession) => one.storageLayout !== "project" || there.has(one.id);
        const own = central.list(true).filter((one) => one.workspaceId === id && isThere(one));
        const sessions = own.map(({ piFileCheckpoints: _, piEntryBindings: __, ...session }) => session);
        if (!isFolder(projectPath(root, "sessions"))) return;
        // A deleted session's title must not live on in the backup.
        projectDocument(root, [PROJECT_INDEX]).write({ sessions }, { dropsSecret: true });
      });
    }
    behind.clear();
  }

  function mirrored<Result>(change: () => Result): Result {
    const before = new Set(central.read().sessions);
    const places = new Map(Array.from(before, (session) => [session.id, session]));
    const result = change();
    const changed = central.read().sessions.filter((session) => !before.delete(session));
    for (const session of changed) {
      const { workspaceId, storageLayout } = places.get(session.id) ?? {};
      const hasMoved = workspaceId !== session.workspaceId || storageLayout !== session.storageLayout;
      writeRecord(session, hasMoved);
    }
    for (const { workspaceId } of [...changed, ...before]) {
      inProject(workspaceId, "索引", () => {
        behind.add(workspaceId!);
        timer ??= setTimeout(flush, INDEX_DELAY_MS).unref();
      });
    }
    return result;
  }

  const index: SessionIndexStore = {
    ...central,
    write: (list) => mirrored(() => central.write(list)),
    put: (session, options) => mirrored(() => central.put(session, options)),
    remove: (id) => mirrored(() => central.remove(id)),
  };

  return {
    /** The list of sessions; what is changed through it is mirrored. */
    index,
    flush,
    /** For a project that was away while its sessions changed. */
    writeMissing(workspaceId: string): void {
      inProject(workspaceId, "镜像", (root) => {
        for (const session of central.list(true).filter((one) => one.workspaceId === workspaceId)) {
          if (!existsSync(projectSessionPath(root, session.id, PROJECT_MIRROR))) writeRecord(session);
        }
      });
    },
  };
}
