import { readdir, realpath, stat } from "node:fs/promises";
import { join } from "node:path";
import type { TranscriptForm, TranscriptLine, TranscriptPlace } from "@riziro/agent-core/contract";
import { assertSafePathSegment } from "@riziro/shared/paths";

/** Such entries speak of what is to come: a message that waits, and the entry at which to go on. */
const LOOKING_AHEAD = ["queue-operation", "last-prompt"];
const LONGEST_FOLDER_NAME = 200;

const projectsOf = ({ stateDirectories }: TranscriptPlace) => join(stateDirectories.runtime, "projects");
const fileNameOf = (id: string) => `${assertSafePathSegment(id, "sdkSessionId")}.jsonl`;

/** The program files a session under a name made of its working folder, and finds it under any other too. */
async function folderNameOf({ cwd }: TranscriptPlace): Promise<string> {
  const real = await realpath(cwd).catch(() => cwd);
  return real.replace(/[^a-zA-Z0-9]/g, "-").slice(0, LONGEST_FOLDER_NAME);
}

export const transcriptForm: TranscriptForm = {
  async find(place, id) {
    const projects = projectsOf(place);
    for (const name of [await folderNameOf(place), ...(await readdir(projects).catch(() => []))]) {
      const file = join(projects, name, fileNameOf(id));
      if ((await stat(file).catch(() => undefined))?.isFile()) return file;
    }
    return undefined;
  },
  pathFor: async (place, id) => join(projectsOf(place), await folderNameOf(place), fileNameOf(id)),
  besides: ({ stateDirectories }, id) => [
    join(stateDirectories.runtime, "tasks", assertSafePathSegment(id, "sdkSessionId")),
  ],
  replyIdOf: (reply) => (reply as { _runtimeUuid?: string })._runtimeUuid,

  meaningOf(record) {
    if (record["isSidechain"]) return {};
    if (record["type"] === "assistant") return { reply: record["uuid"] as string };
    // What was said to the model while it worked.
    const attachment = record["attachment"] as { type?: string; source_uuid?: string } | undefined;
    if (attachment?.type === "queued_command") return { prompts: [attachment.source_uuid ?? ""] };
    if (record["type"] !== "user") return {};
    const results = blocksOf(record).flatMap((block) => (block["tool_use_id"] as string | undefined) ?? []);
    const endsCompaction = record["isCompactSummary"] === true;
    const isSaid = results.length === 0 && !endsCompaction && !record["isMeta"];
    // What has waited together is read as one message.
    const { uuid, mergedSendUuids = [] } = record as { uuid: string; mergedSendUuids?: string[] };
    return { results, endsCompaction, ...(isSaid && { prompts: [uuid, ...mergedSendUuids] }) };
  },

  /** The file only ever grows, so its beginning is a state in which the program has once been. */
  through: (lines, last) =>
    lines.slice(0, last + 1).filter(({ record }) => !LOOKING_AHEAD.includes(record["type"] as string)),
  renamed: (record, sessionId) => ("sessionId" in record ? { ...record, sessionId } : record),
};

function blocksOf(record: TranscriptLine["record"]): Record<string, unknown>[] {
  const content = (record["message"] as { content?: unknown } | null | undefined)?.content;
  return Array.isArray(content) ? (content as Record<string, unknown>[]) : [];
}
