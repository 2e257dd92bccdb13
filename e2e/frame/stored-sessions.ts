import { randomUUID } from "node:crypto";
import path from "node:path";
import type { AgentSessionRecord } from "@riziro/shared/sessions";

/** A text, or a block of any other kind. */
export type StoredLine = string | object;

interface StoredSession extends Partial<AgentSessionRecord> {
  title: string;
  /** Prompt and answer in turn. Between them may stand calls, each with its result. */
  messages?: readonly StoredLine[];
  /** The name of its workspace, where that is not the default one. */
  workspace?: string;
  /** The folder of its project, by its path in the home folder. */
  project?: string;
  hoursAgo?: number;
}

export function storedCall(name: string, input: object, result: string): StoredLine[] {
  const id = `call_${randomUUID()}`;
  return [
    { type: "tool_use", id, name, input },
    { type: "tool_result", tool_use_id: id, content: result },
  ];
}

/** The files of a home folder in which these agent sessions were held, for `homeFiles`. Projects need to know which it is. */
export function storedSessionFiles(stored: readonly StoredSession[], home = ""): Record<string, string> {
  const places = ["默认工作区", ...stored.flatMap(({ workspace, project }) => project ?? workspace ?? [])];
  const names = [...new Set(places)];
  const projects = new Set(stored.map(({ project }) => project));
  const workspaces = names.map((name, index) => {
    const slug = index === 0 ? "default" : `workspace-${index}`;
    return {
      id: slug,
      slug,
      name: path.basename(name),
      type: "personal",
      createdAt: 1,
      updatedAt: 1,
      ...(projects.has(name) && { storageMode: "project", rootPath: path.join(home, name) }),
    };
  });
  const logs: Record<string, string> = {};
  const now = Date.now();
  const sessions = stored.map(
    ({ messages = ["你好", "你好。"], workspace = names[0]!, project, hoursAgo = 0, ...record }, index) => {
      const { id = randomUUID() } = record;
      const updatedAt = now - hoursAgo * 3_600_000 - index;
      const lines = messages.map((line, place) => ({
        type: place % 2 === 0 ? "user" : "assistant",
        uuid: randomUUID(),
        message: { content: [typeof line === "string" ? { type: "text", text: line } : line] },
        parent_tool_use_id: null,
        _createdAt: updatedAt - messages.length + place,
      }));
      const log = project ? `${project}/.riziro/sessions/${id}/messages.jsonl` : `.riziro/agent-sessions/${id}.jsonl`;
      logs[log] = lines.map((line) => `${JSON.stringify(line)}\n`).join("");
      const place = {
        workspaceId: workspaces[names.indexOf(project ?? workspace)]!.id,
        ...(project && { storageLayout: "project" }),
      };
      const binding = { agentRuntime: "pi", channelId: "anthropic-compatible", modelId: "riziro-small" };
      return { id, createdAt: updatedAt, updatedAt, ...place, ...binding, ...record };
    },
  );
  return {
    ...logs,
    ".riziro/agent-workspaces.json": JSON.stringify({ version: 4, workspaces }),
    ".riziro/agent-sessions.json": JSON.stringify({ version: 1, sessions }),
  };
}
