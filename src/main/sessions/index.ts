import type { PageMessages } from "@riziro/desktop";
import { resolveSessionStorePaths } from "@riziro/session-store/root";
import { createMessageStore, createSessionIndexStore, rebuildSessionIndex } from "@riziro/session-store/sessions";
import { createAnnouncements } from "./announcements";
import { createDeletion } from "./deletion";
import { createDeletionQueue } from "./deletion/queue";
import type { SessionRuns, Sessions } from "./face";
import { createFolders } from "./folders";
import { registerSessionHandlers } from "./handlers";
import { createMaintenance } from "./maintenance";
import { createMessageLog } from "./message-log";
import type { SessionsPorts } from "./ports";
import { createRecords } from "./records";
import { createWorkspaces } from "./workspaces";
import { registerWorkspaceHandlers } from "./workspaces/handlers";

export type * from "./face";
export type { SessionsPorts };

export function createSessions(ports: SessionsPorts) {
  const { layout, isOwnedByCore } = ports;
  /** Runs stand on sessions, so they come later. */
  let runs: SessionRuns | undefined;

  const paths = resolveSessionStorePaths(layout.configDir);
  const index = createSessionIndexStore(paths.sessionsIndex, { readOnly: isOwnedByCore });
  const store = createMessageStore(paths);
  const queue = createDeletionQueue(layout.agentSessionDeletionsPath, isOwnedByCore);
  const announce = createAnnouncements(ports.windows);
  const workspaces = createWorkspaces(ports);
  const folders = createFolders(layout, workspaces);
  const records = createRecords(ports, {
    index,
    workspaces,
    folders,
    announce,
    isBeingDeleted: queue.names,
    isRunning: (id) => runs?.isRunning(id) ?? false,
    holdsUserMessage: store.holdsUserMessage,
  });
  const log = createMessageLog({
    store,
    index,
    records,
    isOwnedByCore,
    persistenceChanged: (...news) => runs?.persistenceChanged(...news),
  });
  const deletion = createDeletion({
    layout,
    queue,
    index,
    folders,
    announce,
    isOwnedByCore,
    removeLog: store.remove,
    releaseRun: async (id) => runs?.release(id),
  });

  const face: Sessions = {
    getWorkspace: workspaces.get,
    workspaceConfigDir(slug) {
      const workspace = workspaces.findBySlug(slug);
      return workspace && folders.storageOf(workspace).configDir;
    },
    listWorkspaces: workspaces.list,
    getSession: records.get,
    isBeingDeleted: queue.names,
    listSessions: records.list,
    createSession: records.create,
    updateSession: records.update,
    permissionCapOf: records.capOf,
    foldersOf: (id) => folders.of(records.known(id)),
    prepareFolders: (id) => folders.prepare(records.known(id)),
    appendMessages: log.append,
    enqueueMessages: log.enqueue,
    replaceMessages: async (id, messages) => store.replace(records.known(id).id, messages),
    readMessages: store.readWhole,
    readPage: store.readPage,
  };

  return {
    ...face,
    ...createMaintenance({ index, announce, isBusy: (id) => runs?.isRunning(id) ?? false }),
    storageOf: folders.storageOf,
    prepareSharedFiles: folders.prepareSharedFiles,
    realPathInReach(sessionId: string, path: string): string | undefined {
      const session = records.get(sessionId);
      return session && folders.realPathInReach(session, path);
    },
    connectRuns(given: SessionRuns): void {
      runs = given;
    },
    registerHandlers(messages: PageMessages): void {
      registerWorkspaceHandlers(messages, workspaces, { ...ports, deleteSessionsOf: deletion.deleteSessionsOf });
      registerSessionHandlers(messages, ports, { workspaces, records, store, folders, deletion });
    },

    /** Each list is made again with what the other still knows. */
    async rebuildSessionList(): Promise<void> {
      await rebuildSessionIndex(paths, workspaces.homes);
    },
    async rebuildWorkspaceList(): Promise<void> {
      workspaces.rebuild((id) => index.get(id)?.workspaceId);
    },
    resumeDeletions: deletion.work,
    /** True when all messages have reached the disk in time. */
    flush: log.flush,
    async close(): Promise<void> {
      deletion.close();
      await log.close();
    },
  };
}
