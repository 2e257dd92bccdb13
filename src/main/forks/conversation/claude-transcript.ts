import { readdir, realpath, stat } from "node:fs/promises";
import { join } from "node:path";
import { assertSafePathSegment } from "@riziro/shared/paths";
import type { SessionFolders } from "../../sessions";
import { blocksOf, type TranscriptForm, type TranscriptLine } from "./transcript-form";

/** They speak of what is to come: a message that waits, and the entry at which to go on. */
const LOOKING_AHEAD = ["queue-operation", "last-prompt"];
const LONGEST_FOLDER_NAME = 200;

const projectsOf = ({ stateDirectories }: SessionFolders) => join(stateDirectories.runtime, "projects");
const fileNameOf = (id: string) => `${assertSafePathSegment(id, "sdkSessionId")}.jsonl`;

export const fileHistoryOf = ({ stateDirectories }: SessionFolders, id: string) =>
  join(stateDirectories.runtime, "file-history", assertSafePathSegment(id, "sdkSessionId"));

/** For a line about backups of files: the uuid of the prompt in whose turn they were made. */
export function turnOfHistoryLine({ type, snapshot, snapshotMessageId }: TranscriptLine["record"]): string | undefined {
  if (type === "file-history-snapshot") return (snapshot as { messageId?: string } | undefined)?.messageId;
  return type === "file-history-delta" ? (snapshotMessageId as string) : undefined;
}

/** The program files a session under a name made of its working folder, and finds it under any other too. */
async function folderNameOf({ cwd }: SessionFolders): Promise<string> {
  const real = await realpath(cwd).catch(() => cwd);
  return real.replace(/[^a-zA-Z0-9]/g, "-").slice(0, LONGEST_FOLDER_NAME);
}

export const claudeTranscript: TranscriptForm = {
  async find(folders, id) {
    const projects = projectsOf(folders);
    for (const name of [await folderNameOf(folders), ...(await readdir(projects).catch(() => []))]) {
      const file = join(projects, name, fileNameOf(id));
      if ((await stat(file).catch(() => undefined))?.isFile()) return file;
    }
    return undefined;
  },
  place: async (folders, id) => join(projectsOf(folders), await folderNameOf(folders), fileNameOf(id)),
  besides: (folders, id) => [fileHistoryOf(folders, id), join(folders.stateDirectories.runtime, "tasks", id)],
  nameOf: (reply) => (reply as { _runtimeUuid?: string })._runtimeUuid,

  meaningOf(record) {
    if (record["isSidechain"]) return {};
    if (record["type"] === "assistant") return { reply: record["uuid"] as string };
    if (record["type"] !== "user") return {};
    const results = blocksOf(record).flatMap((block) => (block["tool_use_id"] as string | undefined) ?? []);
    return { results, endsCompaction: record["isCompactSummary"] === true };
  },

  /** The file only ever grows, so its beginning is a state in which the program has once been. */
  through(lines, last) {
    const beginning = lines
      .slice(0, last + 1)
      .filter(({ record }) => !LOOKING_AHEAD.includes(record["type"] as string));
    const uuids = new Set(beginning.flatMap(({ record }) => record["uuid"] ?? []));
    // A turn's backups are noted when they are made, and a quick reply comes before that.
    return [...beginning, ...lines.slice(last + 1).filter(({ record }) => uuids.has(turnOfHistoryLine(record) ?? ""))];
  },
  renamed: (record, sessionId) => ("sessionId" in record ? { ...record, sessionId } : record),
};
