import { isRecord } from "@riziro/shared";
import type { SDKMessage } from "@riziro/shared/agent-messages";

export interface AgentFileChange {
  /** As the tool was given it, or absolute. */
  path: string;
  kind: "created" | "edited";
  at: number;
}

const FILE_TOOLS = ["Write", "Edit", "MultiEdit", "NotebookEdit"];

/** What the agent's file tools have written, each file once. Its notes to itself are left out. */
export function agentFileChangesIn(messages: readonly SDKMessage[]): AgentFileChange[] {
  const namedPaths = new Map<string, unknown>();
  const changes = new Map<string, AgentFileChange>();
  for (const message of messages) {
    if ((message.type !== "assistant" && message.type !== "user") || !Array.isArray(message.message.content)) continue;
    for (const block of message.message.content) {
      if (block.type === "tool_use" && FILE_TOOLS.includes(block.name) && isRecord(block.input)) {
        namedPaths.set(block.id, block.input.file_path ?? block.input.notebook_path ?? block.input.path);
      }
      if (block.type !== "tool_result" || block.is_error) continue;
      const seen =
        "riziroFileChanges" in block && Array.isArray(block.riziroFileChanges) ? block.riziroFileChanges : [];
      const written: unknown[] = seen.length > 0 ? seen : [{ path: namedPaths.get(block.tool_use_id) }];
      for (const { path, kind } of written.filter(isRecord)) {
        if (typeof path !== "string" || /(^|[\\/])\.context[\\/]/.test(path)) continue;
        const first = changes.get(path)?.kind ?? (kind === "created" ? kind : "edited");
        changes.set(path, { path, kind: first, at: message._createdAt ?? 0 });
      }
    }
  }
  return [...changes.values()];
}
