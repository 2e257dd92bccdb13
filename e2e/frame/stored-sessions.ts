import { randomUUID } from "node:crypto";
import type { AgentSessionRecord } from "@riziro/shared/sessions";

/** A text, or a block of any other kind. */
export type StoredLine = string | object;

export interface StoredSession extends Partial<AgentSessionRecord> {
  title: string;
  /** Prompt and answer in turn. Between them may stand calls, each with its result. */
  messages?: readonly StoredLine[];
  /** The name of its workspace, where that is not the default one. */
  workspace?: string;
  hoursAgo?: number;
}

export function storedCall(name: string, input: object, result: string): StoredLine[] {
  const id = `call_${randomUUID()}`;
  return [
    { type: "tool_use", id, name, input },
    { type: "tool_result", tool_use_id: id, content: result },
  ];
}

/** The files of a home folder in which these agent sessions were held, for `homeFiles`. */
export function storedSessionFiles(stored: readonly StoredSession[]): Record<string, string> {
  const names = [...new Set(["默认工作区", ...stored.flatMap(({ workspace }) => workspace ?? [])])];
  const workspaces = names.map((name, index) => {
    const slug = index === 0 ? "default" : `workspace-${index}`;
    return { id: slug, slug, name, type: "personal", createdAt: 1, updatedAt: 1 };
  });
  const logs: Record<string, string> = {};
  const now = Date.now();
  const sessions = stored.map(
    ({ messages = ["你好", "你好。"], workspace = names[0]!, hoursAgo = 0, ...record }, index) => {
      const { id = randomUUID() } = record;
      const updatedAt = now - hoursAgo * 3_600_000 - index;
      const lines = messages.map((line, place) => ({
        type: place % 2 === 0 ? "user" : "assistant",
        uuid: randomUUID(),
        message: { content: [typeof line === "string" ? { type: "text", text: line } : line] },
        parent_tool_use_id: null,
        _createdAt: updatedAt - messages.length + place,
      }));
      logs[`.riziro/agent-sessions/${id}.jsonl`] = lines.map((line) => `${JSON.stringify(line)}\n`).join("");
      const workspaceId = workspaces[names.indexOf(workspace)]!.id;
      const binding = { agentRuntime: "pi", channelId: "anthropic-compatible", modelId: "riziro-small" };
      return { id, createdAt: updatedAt, updatedAt, workspaceId, ...binding, ...record };
    },
  );
  return {
    ...logs,
    ".riziro/agent-workspaces.json": JSON.stringify({ version: 4, workspaces }),
    ".riziro/agent-sessions.json": JSON.stringify({ version: 1, sessions }),
  };
}
