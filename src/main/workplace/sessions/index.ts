/**
 * Agent sessions, and the workspaces and projects in which they lie. `folders.ts` alone says where a session works, and
 * `session-data.ts` what it owns and what becomes of that when it is deleted or moved. Pages never get a record's
 * runtime fields.
 */
import { basename, join } from "node:path";
import type { PageMessages } from "@riziro/desktop";
import { resolveSessionStorePaths } from "@riziro/storage/root";
import { createSessionIndexStore, loggedSessions, rebuildSessionIndex } from "@riziro/storage/sessions";
import { createKeyedQueue } from "@riziro/storage/work";
import { isProjectThere } from "@riziro/storage/workspaces";
import type { AgentWorkspace, DroppedFile, SavedFile } from "@riziro/shared/messages";
import { adoptSessions } from "./adoption";
import { createAnnouncements } from "./announcements";
import { createArchivedHistories } from "./archived-histories";
import { createCompaction } from "./compaction";
import { createSessionData } from "./session-data";
import { createDeletion } from "./deletion";
import { createDeletionQueue } from "./deletion/queue";
import type { ForeignSession, PlaceSession, Sessions } from "./interface";
import { saveFiles } from "./file-drop";
import { createFolders } from "./folders";
import { registerSessionHandlers } from "./handlers";
import { createLogFiles, isStateName } from "./log-files";
import { createMaintenance } from "./maintenance";
import { createMessageFiles } from "./message-files";
import { createMessageLog } from "./message-log";
import { createMoves } from "./moves";
import type { SessionsPorts } from "./ports";
import { createProjects } from "./projects";
import { registerProjectHandlers } from "./projects/handlers";
import { createMirrors } from "./projects/mirrors";
import { createWorkSigns } from "./projects/work-signs";
import { createRecords } from "./records";
import { choicesIn, recordRows } from "./record-sources";
import { takeInTranscripts } from "./shared-transcripts";
import { createTurnNotes } from "./turn-notes";
import { keepTakenBack } from "./turn-notes/notes-file";
import { createWorkspaces } from "./workspaces";
import { registerWorkspaceHandlers } from "./workspaces/handlers";
import type { WithSessionLock } from "../session-locks";

export type * from "./interface";

const LAST_MESSAGES_MS = 2000;

export function createSessions(ports: SessionsPorts) {
  const { layout, locks } = ports;

  const paths = resolveSessionStorePaths(layout.configDir);
  const workspaces = createWorkspaces(ports);
  const mirrors = createMirrors(createSessionIndexStore(paths.sessionsIndex), workspaces);
  const { index } = mirrors;
  const logFiles = createLogFiles(layout, workspaces.get);
  const { store, ...messageFiles } = createMessageFiles(paths, { index, logFiles, workspaces });
  const workSigns = createWorkSigns(logFiles, layout.configDir);
  const queue = createDeletionQueue(layout.agentSessionDeletionsPath);
  const announce = createAnnouncements(ports.windows);
  const folders = createFolders(layout, workspaces, logFiles, index.get);
  const records = createRecords(ports, {
    index,
    workspaces,
    folders,
    announce,
    isBeingDeleted: queue.names,
    isRunning: locks.isRunning,
    holdsUserMessage: store.holdsUserMessage,
  });
  const log = createMessageLog({ store, index, records });
  const sessionData = createSessionData({ layout, folders, logFiles, workspaces, removeLog: store.remove });
  const turnNotes = createTurnNotes(layout.agentTurnNotesDir, sessionData.lastValues);
  recordRows(records).forEach(sessionData.add);
  sessionData.add({
    kind: "轮次记录",
    onMove: "stays",
    at: ({ id }) => turnNotes.pathOf(id),
    packedAs: (id) => `sessions/turn-notes/${id}.jsonl`,
    admit: keepTakenBack,
    remove: async ({ id }) => turnNotes.forget(id),
    onFork: turnNotes.fork,
    comesFrom: { outlivesTurns: "an undo goes by it" },
  });
  const shifts = createKeyedQueue();
  const deletion = createDeletion({
    queue,
    index,
    announce,
    removeSessionData: (places) => shifts.run("", (): Promise<void> => moves.removeWith(places)),
    isProjectAway({ sessionId, workspaceId }) {
      const workspace = workspaceId && workspaces.get(workspaceId);
      // A project that was removed can be opened again.
      if (!workspace) return index.get(sessionId)?.storageLayout === "project";
      return workspace.storageMode === "project" && !isProjectThere(workspace.rootPath);
    },
    release: locks.release,
  });
  function refusalFor(id: string): string | undefined {
    const meanwhile = locks.otherWorkIn(id)?.meanwhile;
    const session = meanwhile || locks.isRunning(id) ? undefined : records.get(id);
    // What was said now would stay behind.
    if (workspaces.isLeaving(session?.workspaceId)) return "项目正在移除或换到另一个文件夹，请稍候再试";
    const worker = session && workSigns.workerElsewhere(session);
    return worker ? `这个会话正在另一处运行（${worker}），请等它结束后再试` : meanwhile;
  }
  const withSessionLock: WithSessionLock = async (id, { running, meanwhile }, work) => {
    const refusal = locks.isRunning(records.known(id).id) ? running : refusalFor(id);
    if (refusal) throw new Error(refusal);
    return locks.hold(id, meanwhile, work);
  };
  const common = { index, records, workspaces, logFiles, announce };
  const moves = createMoves(ports, {
    ...common,
    sessionData,
    shifts,
    keepsProcesses: locks.keepsProcesses,
    withSessionLock,
  });
  const isBusy = (id: string) => locks.isRunning(id) || locks.keepsProcesses(id);
  const unfinished = () => [...queue.requests().flatMap(({ sessionIds }) => sessionIds), ...moves.unfinished()];
  const { replace, ...maintenance } = createMaintenance({
    index,
    announce,
    isBusy,
    unfinished,
    logged: () => loggedSessions(paths),
  });
  const archivedHistories = createArchivedHistories({
    index,
    sessionData,
    shifts,
    withSessionLock,
    isBusy,
    isAtHand: messageFiles.isAtHand,
    replace,
  });
  const compaction = createCompaction({
    ...messageFiles,
    index,
    wasExchanged: store.wasExchanged,
    isBusy,
    withSessionLock,
    backupsDir: layout.compactionBackupsDir,
  });
  const workspaceData: ((workspace: AgentWorkspace) => Promise<unknown>)[] = [];
  async function removeWorkspaceData(workspace: AgentWorkspace): Promise<void> {
    for (const remove of workspaceData) await remove(workspace);
  }
  const projects = createProjects(ports, {
    ...common,
    removeWorkspaceData,
    mirrors,
    moves,
    shifts,
    ...locks,
    isBeingDeleted: queue.names,
    finishDeletions: deletion.finishIn,
    resumeDeletions: () => void deletion.work(),
    async bringToRest(ids) {
      await Promise.all(ids.map(locks.release));
      await log.flush(LAST_MESSAGES_MS);
    },
  });

  /** Workspaces and sessions that have files here and are in no list. */
  async function listMissing(): Promise<void> {
    if (index.isReadOnly()) return;
    try {
      workspaces.listMissing();
      const before = index.read().sessions.length;
      const { sessions } = await rebuildSessionIndex(paths, workspaces.homes, queue.names);
      if (sessions.length === before) return;
      console.warn(`[Agent 会话] 会话列表缺少 ${sessions.length - before} 个仍有记录的会话，已重新列出`);
      announce.manyChanged();
    } catch (error) {
      console.error("[Agent 会话] 无法核对会话和工作区列表:", error); // a list that cannot be read is left as the person wanted
    }
  }

  async function takeInSharedTranscripts(): Promise<void> {
    if (index.isReadOnly()) return;
    const sharedDir = join(layout.sdkConfigDir, "sessions", "pi");
    const taken = await takeInTranscripts(sharedDir, index.read().sessions, logFiles.runtimeFolderOf);
    for (const [id, piSessionFile] of taken) records.update(id, { piSessionFile }, { inPassing: true, isSoon: true });
  }

  async function deleteWorkspace(id: string): Promise<void> {
    const workspace = workspaces.known(id);
    if (workspace.storageMode === "project") return projects.remove(id, "delete");
    await workspaces.remove(id, async () => {
      await moves.finishFrom(id);
      await deletion.deleteSessionsOf(id);
      await removeWorkspaceData(workspace);
    });
  }

  async function saveSessionFiles(id: string, files: DroppedFile[], into?: string): Promise<SavedFile[]> {
    const { storageDir } = folders.prepare(records.known(id));
    const saved = await saveFiles(storageDir, { files, ...(into !== undefined && { into }) }, (name) =>
      face.isOwnState(id, name),
    );
    for (const { filename, targetPath } of saved) {
      // What lies in a folder is no attachment of a message.
      if (basename(filename) === filename) await ports.attachments.backUp(records.known(id).id, targetPath);
    }
    return saved;
  }

  const face: Sessions = {
    getWorkspace: workspaces.get,
    workspaceConfigDir(slug) {
      const workspace = workspaces.findBySlug(slug);
      return workspace && folders.storageOf(workspace).configDir;
    },
    listWorkspaces: workspaces.list,
    approvals: projects.approvals.face,
    onWorkspaceDeleted: (remove) => void workspaceData.push(remove),
    getSession: records.get,
    isBeingDeleted: queue.names,
    listSessions: records.list,
    createSession: records.create,
    updateSession(id, patch, options) {
      const before = index.get(id);
      const after = records.update(id, patch, options);
      if (before && !options?.isOfTurn) for (const kind of choicesIn(before, after)) turnNotes.noteChoice(id, kind);
      return after;
    },
    deleteSession: async (id) => deletion.request(records.known(id)),
    permissionCapOf: records.capOf,
    foldersOf: (id) => folders.of(records.known(id)),
    prepareFolders: (id) => folders.prepare(records.known(id)),
    withSessionLock,
    refusalFor,
    showWork(id) {
      const session = records.known(id);
      const hideWork = workSigns.showWork(session);
      return () => {
        hideWork();
        projects.followRepository(folders.of(session).cwd);
      };
    },
    logPathOf: messageFiles.messagePath,
    pathsBesideLogOf(id) {
      const [graph, harness] = logFiles.filesBesideLog(records.known(id));
      return { graph: graph!, harness: harness! };
    },
    isOwnState(id, name) {
      const session = records.get(id);
      return session !== undefined && Boolean(folders.workspaceOf(session).rootPath) && isStateName(id, name);
    },
    addSessionData: sessionData.add,
    forkSessionData: sessionData.fork,
    followRewind: async (rewind) => {
      await turnNotes.follow(rewind);
      await sessionData.followRewind(rewind);
    },
    news: turnNotes.news,
    takenBackIn: turnNotes.takenBackIn,
    noteChoice: turnNotes.noteChoice,
    noteBefore: turnNotes.noteBefore,
    appendMessages(id, messages) {
      turnNotes.hear(id, messages);
      log.append(id, messages);
    },
    enqueueMessages(id, messages) {
      turnNotes.hear(id, messages);
      return log.enqueue(id, messages);
    },
    followSaving: log.follow,
    replaceMessages: async (id, messages) => store.replace(records.known(id).id, messages),
    readMessages: store.readWhole,
    readPage: store.readPage,
    findMessage: store.findMessage,
    async readNewest(id, count) {
      // Asked first: what is stored meanwhile is in the page too.
      const unsaved = log.unsaved(id);
      const { messages } = await store.readPage(id, { tail: count });
      const stored = new Set(messages.map(({ uuid }) => uuid));
      return [...messages, ...unsaved.filter(({ uuid }) => !stored.has(uuid))];
    },
    withWholeTexts: store.withWholeTexts,
    followNews: announce.follow,
    renameSession: records.rename,
    archiveSession: records.archive,
  };

  return {
    ...face,
    ...maintenance,
    archivedHistories,
    compaction,
    ensureDefaultWorkspace: workspaces.ensureDefault,
    createWorkspace: workspaces.create,
    adoptProject: projects.adopt,
    reconcileProject: projects.reconcile,
    followRepository: projects.followRepository,
    /** What the person gives to a session. */
    saveSessionFiles,
    /** What a package takes along of a session, and where that lies or will lie. */
    packedDataOf: sessionData.packed,
    /** Where the long texts of its messages lie. */
    blobsFolderOf: logFiles.blobsOf,
    adoptSessions: (given: readonly ForeignSession[], place: PlaceSession) =>
      adoptSessions(given, place, {
        index,
        workspaces,
        folders,
        announce,
        isBeingDeleted: queue.names,
        isLost: projects.isLost,
        presets: ports.presets,
        logOf: (id) => (messageFiles.isAtHand(id) ? messageFiles.messagePath(id) : undefined),
        isBusy,
        logWasExchanged(id) {
          store.wasExchanged(id);
          turnNotes.forget(id);
        },
        withSessionLock,
      }),
    storageOf: folders.storageOf,
    prepareSharedFiles: folders.prepareSharedFiles,
    realPathInReach(sessionId: string, path: string): string | undefined {
      const session = records.get(sessionId);
      return session && folders.realPathInReach(session, path);
    },
    registerHandlers(messages: PageMessages): void {
      registerWorkspaceHandlers(messages, workspaces, { ...ports, deleteWorkspace });
      registerProjectHandlers(messages, ports, projects, workspaces);
      registerSessionHandlers(messages, ports, {
        workspaces,
        records,
        store,
        folders,
        deletion,
        moves,
        log,
        saveSessionFiles,
        isAtHand: messageFiles.isAtHand,
      });
    },

    /** Each list is made again with what the other still knows. */
    async rebuildSessionList(): Promise<void> {
      await rebuildSessionIndex(paths, workspaces.homes, queue.names);
    },
    async rebuildWorkspaceList(): Promise<void> {
      workspaces.rebuild((id) => index.get(id)?.workspaceId);
    },
    /** What the last run has left undone, and what has happened in the projects since. */
    async resumeWork(): Promise<void> {
      queue.readAgain();
      projects.approvals.readAgain();
      await listMissing();
      await takeInSharedTranscripts();
      const unfinished = await moves.finishInterrupted();
      if (unfinished.length > 0) ports.tellUnfinished(`${unfinished.join("\n")}\n对话记录完好，下次启动时会再试。`);
      await deletion.work();
      await projects.reconcileAll();
    },
    /** True when all messages have reached the disk in time. */
    flush: log.flush,
    /** Each line names a session of which the disk refuses messages, and says why. */
    listUnsaved: () => Array.from(log.refusals(), ([id, reason]) => `「${records.get(id)?.title ?? id}」（${reason}）`),
    async close(): Promise<void> {
      deletion.close();
      await projects.close();
      await log.close();
      mirrors.flush();
    },
  };
}
