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

  /** Told of each session that has changed, as it was and as it is. */
  function follow(before: StoredAgentSession | undefined, session: StoredAgentSession | undefined): void {
    if (session) {
      const { workspaceId, storageLayout } = before ?? {};
      writeRecord(session, workspaceId !== session.workspaceId || storageLayout !== session.storageLayout);
    }
    for (const workspaceId of new Set([session?.workspaceId, before?.workspaceId])) {
      attempt(workspaceId, () => {
        behind.add(workspaceId!);
        writeIndexesSoon();
      });
    }
  }

  const index: SessionIndexStore = {
    ...central,
    write(list) {
      const before = new Map(central.read().sessions.map((session) => [session.id, session]));
      central.write(list);
      for (const session of central.read().sessions) {
        const known = before.get(session.id);
        before.delete(session.id);
        if (known !== session) follow(known, session);
      }
      for (const gone of before.values()) follow(gone, undefined);
    },
    put(session, options) {
      const before = central.get(session.id);
      central.put(session, options);
      follow(before, session);
    },
    remove(id) {
      const gone = central.remove(id);
      if (gone) follow(gone, undefined);
      return gone;
    },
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
