/** The conversations of the chosen workspaces, with all that belongs to each. */
import { existsSync } from "node:fs";
import { join } from "node:path";
import { blobPathForHash, readBlobHashes } from "@riziro/storage/blobs";
import { createLineLog } from "@riziro/storage/files";
import { parseJson } from "@riziro/shared";
import { BLOB_REFS_KEY, collectBlobRefs } from "@riziro/shared/agent-messages";
import type { AgentWorkspace, BackupMode } from "@riziro/shared/messages";
import { isSafePathSegment } from "@riziro/shared/paths";
import { AGENT_RUNTIMES, normalizeAgentRuntime, type AgentRuntime } from "@riziro/shared/sessions";
import type { SessionFolders, StoredAgentSession } from "../../../workplace/sessions";
import type { BackupPorts } from "../ports";
import { isSecretFile } from "@riziro/shared/secrets";
import { addSeenFiles, formsIn, seenFilesPathOf } from "../seen-files";
import type { PackageFile, Source } from "./package-file";

interface Wanted {
  mode: BackupMode;
  workspaces: readonly AgentWorkspace[];
  /**
   * When undefined, no session or chat is ruled out by its id.
   */
  sessionIds: ReadonlySet<string> | undefined;
  /** Something was written there, and not sent. */
  isWritten(sessionId: string): boolean;
}

interface Artifact {
  /**
   * The id that the runtime gave the session, which also names the transcript; ours is
   * riziroSessionId.
   */
  sessionId: string;
  riziroSessionId: string;
  path: string;
  workspaceId: string;
  runtime: AgentRuntime;
}

/** What people and tools write is full of digests that have never named a text of ours. */
async function countLostTexts(missing: readonly { hash: string; log: string }[]): Promise<number> {
  const lost = new Set<string>();
  // Grouped by log, so that a log naming many missing texts is read through just once.
  for (const [log, named] of Map.groupBy(missing, ({ log }) => log)) {
    const hashes = new Set(named.map(({ hash }) => hash));
    for await (const lines of createLineLog(log).readAll()) {
      // A cheap look at the raw line spares parsing those that cannot hold a reference.
      for (const line of lines.filter((one) => one.includes(BLOB_REFS_KEY))) {
        for (const { hash } of collectBlobRefs(parseJson(line))) if (hashes.has(hash)) lost.add(hash);
      }
    }
  }
  return lost.size;
}

export function createSessionPacker(ports: BackupPorts, { mode, workspaces, sessionIds, isWritten }: Wanted) {
  const { layout, sessions, conversations } = ports;
  const [defaultWorkspace] = sessions.listWorkspaces().filter(({ slug }) => slug === "default");
  const chosen = new Set(workspaces.map(({ id }) => id));
  // A session without a workspace counts as one of the default workspace, both when choosing and
  // in the records that are packed.
  const homeOf = ({ workspaceId }: { workspaceId?: string | null }) => workspaceId ?? defaultWorkspace?.id ?? "";
  // Ids become parts of file paths below, so one that is no plain path segment is left out
  // altogether.
  const isWanted = ({ id }: { id: string }) => isSafePathSegment(id) && (!sessionIds || sessionIds.has(id));
  const agentSessions = sessions
    .listSessions(true)
    .filter((session) => isWanted(session) && (!session.draft || isWritten(session.id)) && chosen.has(homeOf(session)));
  // A colleague gets what belongs to the workspace, and nothing else that the person has ever asked.
  const chats = conversations
    .listConversations(true)
    .filter((chat) => isWanted(chat) && (mode === "personal" || (chat.workspaceId && chosen.has(chat.workspaceId))));

  const secretFiles = new Set<string>();
  // Asking also takes note: names held back are gathered here while files are walked, and pack()
  // warns of them afterwards. A personal package holds nothing back.
  function staysHere(name: string): boolean {
    if (mode === "personal" || !isSecretFile(name)) return false;
    secretFiles.add(name);
    return true;
  }

  function dataOf(session: StoredAgentSession): Source[] {
    return sessions.packedDataOf(session).map(({ name, path }) => ({
      name,
      path,
      holdsLogs: true,
      // State that the sessions name as their own is left out only at the top of a folder; a file
      // of the same name further down is packed.
      leavesOut: (name, isTop) => (isTop && sessions.isOwnState(session.id, name)) || staysHere(name),
    }));
  }
  // Not every chat has all of these. A path where nothing lies yields no entry and no warning.
  const chatFiles = ({ id }: { id: string }): Source[] => [
    { path: join(layout.conversationsDir, `${id}.jsonl`), name: `sessions/chat/${id}.jsonl`, holdsLogs: true },
    {
      path: join(layout.conversationsDir, "discarded", `${id}.jsonl`),
      name: `sessions/chat-discarded/${id}.jsonl`,
      holdsLogs: true,
    },
    ...(mode === "share" ? [{ path: join(layout.attachmentsDir, id), name: `sessions/attachments/${id}` }] : []),
  ];
  const sources = () => [...agentSessions.flatMap(safely(dataOf)), ...chats.flatMap(chatFiles)];

  /** A project that is away has its sessions with it. */
  function safely<Given, Result>(work: (given: Given) => Result[]): (given: Given) => Result[] {
    // Whatever the work throws turns into an empty list, so one session that cannot be reached
    // does not stop the others. pack() later tells the person about it.
    return (given) => {
      try {
        return work(given);
      } catch {
        return [];
      }
    };
  }

  async function transcriptOf({ session, folders }: { session: StoredAgentSession; folders: SessionFolders }) {
    const { id, sdkSessionId } = session;
    // The id goes into the path in the package, so it is checked before anything is looked up. No
    // transcript gives an empty list, which flat() removes.
    const source = isSafePathSegment(sdkSessionId) && (await ports.transcripts.find(session, folders));
    if (!source) return [];
    const runtime = normalizeAgentRuntime(session.agentRuntime);
    const path = `runtime/${runtime}/${sdkSessionId}.jsonl`;
    const artifact: Artifact = {
      sessionId: sdkSessionId,
      riziroSessionId: id,
      path,
      workspaceId: homeOf(session),
      runtime,
    };
    return [{ source, artifact }];
  }

  /** They come back from the other computer, also those that are deleted here by then. */
  async function noteFiles(packed: readonly StoredAgentSession[]): Promise<void> {
    for (const session of packed) {
      const folders = safely(sessions.packedDataOf)(session).map(({ path, name }) => formsIn(path, name));
      const forms = (await Promise.all(folders)).flatMap((found) => [...found.values()]);
      await addSeenFiles(seenFilesPathOf(layout.seenFilesDir, session.id), forms);
    }
  }

  return {
    sources,

    async pack(file: PackageFile): Promise<{ claudeProjects: Artifact[]; piSessions: Artifact[] }> {
      // This has to come first: file.holds() knows of unreadable files, and secretFiles is filled,
      // only once the files have been walked.
      await file.add(sources());
      if (secretFiles.size > 0)
        file.warn(`会话文件夹里可能含有密钥的文件没有放进分享包: ${[...secretFiles].join("、")}`);
      const packed: { session: StoredAgentSession; folders: SessionFolders }[] = [];
      for (const session of agentSessions) {
        // The folders are wrapped in a list of one to fit safely(); after a failure the list is
        // empty and folders is undefined.
        const [folders] = safely(({ id }: StoredAgentSession) => [sessions.foldersOf(id)])(session);
        const log = safely(sessions.packedDataOf)(session).find(
          ({ name }) => name === `sessions/agent/${session.id}.jsonl`,
        );
        // Only sessions whose log was not found unreadable enter the index. One deleted while the
        // export ran is dropped without a warning.
        if (!folders || !log || !file.holds(log.name)) {
          const wasDeleted = !sessions.getSession(session.id);
          if (!wasDeleted) file.warn(`会话「${session.title}」没有备份：它的项目文件夹不在，或记录无法读取`);
          continue;
        }
        // Nothing was sent there yet.
        if (!existsSync(log.path)) await file.addBytes("", log.name);
        packed.push({ session, folders });
      }
      if (mode === "personal") await noteFiles(packed.map(({ session }) => session));
      // Transcripts hold all that the models were told, also of the person. Elsewhere others are told the history.
      const transcripts = mode === "personal" ? (await Promise.all(packed.map(transcriptOf))).flat() : [];
      await file.add(
        transcripts.map(({ source, artifact }) => ({ path: source, name: artifact.path, holdsLogs: true })),
      );
      // Transcripts that turned out to be unreadable are taken off the list, so that it names none
      // of them.
      const artifacts = transcripts.flatMap(({ artifact }) => (file.holds(artifact.path) ? artifact : []));
      // The workspace is written out even where the session had none, as homeOf() chose it.
      const records = packed.map(({ session }) => ({
        ...session,
        workspaceId: homeOf(session),
        storageLayout: "managed",
      }));
      await file.addJson({ version: 1, sessions: records }, "sessions/agent-sessions-index.json");
      const workDirs = Object.fromEntries(packed.map(({ session, folders }) => [session.id, folders.cwd]));
      await file.addJson(workDirs, "sessions/work-folders.json");
      await file.addJson({ version: 1, conversations: chats }, "sessions/conversations-index.json");
      // The two lists are named after the first runtimes that filed their memory in these two ways.
      const isWithSession = ({ runtime }: Artifact) => AGENT_RUNTIMES[runtime].keepsMemoryWithSession === true;
      const [piSessions, claudeProjects] = [
        artifacts.filter(isWithSession),
        artifacts.filter((one) => !isWithSession(one)),
      ];
      return { claudeProjects, piSessions };
    },

    /** Long texts that messages name. In a package for others they lie with the sessions. */
    async packTexts(file: PackageFile): Promise<{ blobCount: number; missingBlobs: number }> {
      const folder = mode === "personal" ? "personal/blobs" : "sessions/blobs";
      /** With where its texts lie. */
      const logs = new Map<string, string>();
      for (const session of agentSessions) {
        for (const { path, name } of safely(sessions.packedDataOf)(session)) {
          // Run after pack(), since a log that could not be read is passed over here. Each log is
          // kept with the root folder of its blobs.
          if (name.startsWith("sessions/agent/") && file.holds(name)) logs.set(path, sessions.blobsFolderOf(session));
        }
      }
      for (const { path, name } of chats.flatMap(chatFiles)) {
        // This leaves out the attachment folders, which chatFiles also lists when sharing.
        if (name.endsWith(".jsonl") && file.holds(name)) logs.set(path, layout.blobsDir);
      }
      // Keyed by hash, so a text named in several logs is packed once, with the last log read
      // deciding where it is looked for first.
      const namedIn = new Map<string, string>();
      await readBlobHashes(logs.keys(), (hash, log) => namedIn.set(hash, log));
      const texts = [...namedIn].map(([hash, log]) => {
        const digits = hash.slice("sha256:".length);
        // An earlier import has left some of a project's outside.
        const places = [logs.get(log)!, layout.blobsDir].map((root) => blobPathForHash(hash, root));
        // When the text lies in neither place, the first path stands in. Nothing is packed from
        // it, and the check further down finds it missing.
        const path = places.find((one) => existsSync(one)) ?? places[0]!;
        // The first four digits make two levels of folders: a hash starting with sha256:ab12 lies
        // under ab/12/, in a file named by all its digits.
        return { hash, log, path, name: `${folder}/${digits.slice(0, 2)}/${digits.slice(2, 4)}/${digits}` };
      });
      const before = file.entryCount();
      await file.add(texts);
      // Counted by the entries that were really added, since texts that are absent or unreadable
      // add none.
      const blobCount = file.entryCount() - before;
      // Only hashes without a file are looked up in the logs again, and only those that a message
      // really refers to count as lost.
      const missingBlobs = await countLostTexts(texts.filter(({ path }) => !existsSync(path)));
      if (missingBlobs > 0) file.warn(`有 ${missingBlobs} 段会话原文在本机已找不到，这部分内容在备份中无法恢复`);
      return { blobCount, missingBlobs };
    },
  };
}
