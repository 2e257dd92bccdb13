/** Each project keeps a copy of its sessions' records, from which the list is filled wherever the project is opened. */
import { existsSync, readdirSync } from "node:fs";
import type { SessionIndexStore } from "@riziro/storage/sessions";
import { createSoon } from "@riziro/storage/work";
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
  const writeIndexesSoon = createSoon("[Agent 会话] 写入项目会话索引", writeIndexes, INDEX_DELAY_MS);

  function inProject(workspaceId: string | null | undefined, work: (root: string) => void): void {
    const root = workspaceId ? workspaces.get(workspaceId)?.rootPath : undefined;
    if (isProjectThere(root)) work(root);
  }

  /** The list has the change, whatever the project says to it. */
  function attempt(workspaceId: string | null | undefined, work: (root: string) => void): void {
    try {
      inProject(workspaceId, work);
    } catch (error) {
      console.warn(`[Agent 会话] 写入项目会话镜像失败 (${workspaceId}):`, error);
    }
  }

  /** A record alone would bring a session back, empty, to the machine on which it was deleted. */
  const isGone = (root: string, { id, storageLayout }: StoredAgentSession) =>
    storageLayout === "project" && !isFolder(projectSessionPath(root, id));

  function writeRecord(whole: StoredAgentSession, isNewThere = false): void {
    const { piFileCheckpoints: _, piEntryBindings: __, ...session } = whole;
    attempt(session.workspaceId, (root) => {
      if (isNewThere || !isGone(root, whole)) projectDocument(root, [session.id, PROJECT_MIRROR]).write(session);
    });
  }

  function writeIndexes(): void {
    const failures: unknown[] = [];
    for (const id of behind) {
      try {
        inProject(id, (root) => writeIndex(id, root));
        behind.delete(id);
      } catch (error) {
        failures.push(error);
      }
    }
    if (failures.length > 0) throw failures[0];
  }

  function writeIndex(id: string, root: string): void {
    const folder = projectPath(root, "sessions");
    if (!isFolder(folder)) return;
    const there = new Set(readdirSync(folder));
    const isThere = (one: StoredAgentSession) => one.storageLayout !== "project" || there.has(one.id);
    const own = central.list(true).filter((one) => one.workspaceId === id && isThere(one));
    const sessions = own.map(({ piFileCheckpoints: _, piEntryBindings: __, ...session }) => session);
    // A deleted session's title must not live on in the backup.
    projectDocument(root, [PROJECT_INDEX]).write({ sessions }, { dropsSecret: true });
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
      attempt(workspaceId, () => {
        behind.add(workspaceId!);
        writeIndexesSoon();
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
    flush: writeIndexesSoon.now,
    /** For a project that was away while its sessions changed. */
    writeMissing(workspaceId: string): void {
      attempt(workspaceId, (root) => {
        for (const session of central.list(true).filter((one) => one.workspaceId === workspaceId)) {
          if (!existsSync(projectSessionPath(root, session.id, PROJECT_MIRROR))) writeRecord(session);
        }
      });
    },
  };
}
