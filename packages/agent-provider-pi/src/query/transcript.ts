import type { FileEntry, SessionEntry, SessionManager } from "@earendil-works/pi-coding-agent";
import type { AgentQueryRequest } from "@riziro/agent-core/contract";
import { createFileVersions, type FileVersions } from "@riziro/agent-core/shell";
import { createLineLog, diskReason, fileStamp, isWithin, type LineLog } from "@riziro/storage/files";
import { isProjectThere, ProjectMovedError } from "@riziro/storage/workspaces";
import { isRecord } from "@riziro/shared";
import type { PiLibrary } from "../library/load";
import { createSchemas, type Schemas } from "./schemas";
import { transcriptForm } from "./transcript-form";

/** The library's session, which it holds in memory, and our copy of it on disk: a header, then an entry a line. */
interface Transcript {
  manager: SessionManager;
  file: string;
  /** Of the files that the conversation has shown to the model. Read from the disk, it may have lost some since. */
  versions: FileVersions;
  schemas: Schemas;
  /** Appends the entries that the file does not have yet. */
  flush(): void;
  /**
   * After a query: the next one need not read the file again, if that stays as it is. What could not be stored is then
   * still known, and stored with the next entries.
   */
  keepAtHand(): void;
}

type Wanted = Pick<AgentQueryRequest, "cwd" | "resume" | "stateDirectories">;

type Opened = Pick<Transcript, "manager" | "schemas">;

interface AtHand extends Pick<Transcript, "manager" | "versions" | "schemas"> {
  /** So many entries are in the file. */
  written: number;
  stamp: string | undefined;
}

export interface Transcripts {
  /** A new one, or the one to resume. When that is gone or damaged, the error has the code "session_not_found". */
  open(pi: PiLibrary, wanted: Wanted): Promise<Transcript>;
}

/** Each transcript holds its whole history in memory. */
const MOST_AT_HAND = 8;

export function createTranscripts(): Transcripts {
  /** By file, the oldest first. One that is in use is not among them. */
  const atHand = new Map<string, AtHand>();

  function follow({ manager, schemas }: Opened, file: string, held?: AtHand): Transcript {
    const { versions = createFileVersions() } = held ?? {};
    const log = createLineLog(file);
    let written = held?.written ?? manager.getEntryCount();
    let stamp = fileStamp(file);
    releaseCompactedResults(manager);
    return {
      manager,
      file,
      versions,
      schemas,
      flush() {
        if (manager.getEntryCount() === written) return;
        assertFolderThere(manager.getCwd(), file);
        const added = manager.getEntries().slice(written);
        try {
          log.append(added.map(schemas.textOf));
        } catch (cause) {
          throw new Error(`会话记录无法写入：${diskReason(cause)}`, { cause });
        }
        written += added.length;
        stamp = fileStamp(file);
        if (added.some(({ type }) => type === "compaction")) releaseCompactedResults(manager);
      },
      keepAtHand() {
        if (!hasConversation(manager.getEntries())) return;
        // A project that is away has the file with it.
        atHand.set(file, { manager, versions, schemas, written, stamp: fileStamp(file) ?? stamp });
        if (atHand.size > MOST_AT_HAND) atHand.delete(atHand.keys().next().value!);
      },
    };
  }

  function takeFromHand(file: string, cwd: string, sessionId: string): AtHand | undefined {
    const held = atHand.get(file);
    atHand.delete(file);
    const fits = held?.manager.getSessionId() === sessionId && held.manager.getCwd() === cwd;
    return fits && held.stamp === fileStamp(file) ? held : undefined;
  }

  return {
    async open(pi, { cwd, resume, stateDirectories }) {
      if (!resume) {
        const manager = pi.SessionManager.inMemory(cwd);
        const file = await transcriptForm.pathFor({ cwd, stateDirectories }, manager.getSessionId());
        assertFolderThere(cwd, file);
        createLineLog(file).append([JSON.stringify(manager.getHeader())]);
        return follow({ manager, schemas: createSchemas() }, file);
      }
      try {
        const { runtimeSessionId } = resume;
        const file = await transcriptForm.find({ cwd, stateDirectories }, runtimeSessionId, resume.file);
        if (!file) throw new Error(`找不到会话 ${runtimeSessionId} 的文件`);
        const held = takeFromHand(file, cwd, runtimeSessionId);
        return follow(held ?? (await read(pi, file, cwd, runtimeSessionId)), file, held);
      } catch (cause) {
        // Whatever is wrong with it, the run can tell the model the history; a new start would forget it in silence.
        const message = `读取 Pi session 失败: ${(cause as Error).message}`;
        throw Object.assign(new Error(message, { cause }), { code: "session_not_found" });
      }
    },
  };
}

/** Appending would make a project anew that was moved away, and the empty folder would pass for it. */
function assertFolderThere(cwd: string, file: string): void {
  if (!isWithin(cwd, file) || isProjectThere(cwd)) return;
  throw new ProjectMovedError(cwd);
}

async function read(pi: PiLibrary, file: string, cwd: string, sessionId: string): Promise<Opened> {
  const log = createLineLog(file);
  const records = await readRecords(log);
  const version = checkWhole(records, sessionId, file);
  if (version > pi.CURRENT_SESSION_VERSION) throw new Error("文件来自更新的版本");
  const schemas = createSchemas();
  const manager = pi.SessionManager.inMemory(cwd, {}, records.map(schemas.shortEntry));
  if (version < pi.CURRENT_SESSION_VERSION) {
    await log.replace([manager.getHeader(), ...manager.getEntries()].map(schemas.textOf));
  }
  return { manager, schemas };
}

/** No request holds them again, and the file has them: only that is read for a rewind or a fork. */
function releaseCompactedResults(manager: SessionManager): void {
  const branch = manager.getBranch();
  const firstKeptId = branch.findLast((entry) => entry.type === "compaction")?.firstKeptEntryId;
  const firstKept = branch.findIndex(({ id }) => id === firstKeptId);
  for (const entry of branch.slice(0, Math.max(0, firstKept))) {
    if (entry.type === "message" && entry.message.role === "toolResult") entry.message.content = [];
  }
}

function hasConversation(entries: readonly FileEntry[]): boolean {
  return entries.some((entry) => entry.type === "message" && entry.message.role === "user");
}

async function readRecords(log: LineLog): Promise<FileEntry[]> {
  const records: FileEntry[] = [];
  for await (const lines of log.readAll()) {
    for (const line of lines) {
      try {
        const record: unknown = JSON.parse(line);
        if (isRecord(record)) records.push(record as unknown as FileEntry);
      } catch {
        // Torn by a crash, and then nothing refers to it; if something does, that is found next.
      }
    }
  }
  return records;
}

/** Returns the version of the file. */
function checkWhole([header, ...entries]: FileEntry[], sessionId: string, file: string): number {
  if (header?.type !== "session") throw new Error(`Pi session 文件缺少 session header: ${file}`);
  if (header.id !== sessionId) throw new Error("文件属于另一个会话");
  const ids = new Set<string>();
  for (const entry of entries as SessionEntry[]) {
    if (entry.parentId && !ids.has(entry.parentId)) throw new Error("文件中间有记录损坏");
    ids.add(entry.id);
  }
  if (!hasConversation(entries)) throw new Error("文件中没有对话");
  return header.version ?? 1;
}
