import { existsSync } from "node:fs";
import { readdir } from "node:fs/promises";
import { basename, join } from "node:path";
import type { TranscriptForm, TranscriptLine } from "@riziro/agent-core/contract";

interface PiMessage {
  role?: string;
  streamUuid?: string;
  /** The messages of the log that a message of the user is made of. */
  promptUuids?: string[];
  toolCallId?: string;
}

export const transcriptForm: TranscriptForm = {
  /** Only in the session's own folder: a remembered path may be from before the data was moved or copied. */
  async find({ stateDirectories: { session } }, id, knownFile) {
    const known = knownFile && join(session, basename(knownFile));
    if (known && existsSync(known)) return known;
    const names = await readdir(session).catch((): string[] => []);
    const name = names.find((one) => one.endsWith(`_${id}.jsonl`));
    return name && join(session, name);
  },
  pathFor: async ({ stateDirectories }, id) =>
    join(stateDirectories.session, `${new Date().toISOString().replace(/[:.]/g, "-")}_${id}.jsonl`),
  besides: () => [],
  replyIdOf: ({ uuid }) => uuid,

  meaningOf({ type, message }) {
    if (type !== "message") return { endsCompaction: type === "compaction" };
    const { role, streamUuid, promptUuids = [], toolCallId } = (message ?? {}) as PiMessage;
    if (role === "user") return { prompts: promptUuids };
    if (role === "toolResult" && toolCallId) return { results: [toolCallId] };
    return role === "assistant" ? { reply: streamUuid } : {};
  },

  /** The entries form a tree: the header stays, and the way from the root to that entry. */
  through(lines, last) {
    const [header, ...entries] = lines;
    if (header?.record["type"] !== "session") throw new Error("Pi session 文件缺少 session header，拒绝截断");
    const byId = new Map(entries.toReversed().map((line) => [line.record["id"], line]));
    const way = new Set<TranscriptLine>();
    for (let id = lines[last]!.record["id"] as string | undefined; id;) {
      const line = byId.get(id);
      if (!line) throw new Error(`Pi session entry ${id} 的祖先链断裂`);
      if (way.has(line)) throw new Error(`Pi session entry ${id} 的祖先链存在环`);
      way.add(line);
      id = line.record["parentId"] as string | undefined;
    }
    return [header, ...entries.filter((line) => way.has(line))];
  },
  renamed: (record, id) => (record["type"] === "session" ? { ...record, id } : record),
};
