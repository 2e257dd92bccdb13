import { isRecord } from "@riziro/shared";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { AgentFileChange } from "@riziro/shared/messages";
import { writesFiles } from "@riziro/shared/permissions";
import { isAgentNote } from "../../../../lib/paths";

/**
 * What these messages tell of the agent's work on files, each file once. Where the runtime does not say it, a file counts
 * as created when the agent wrote it whole without having met it before. Paths are as the tools were given them.
 */
export function agentFileChangesIn(messages: readonly SDKMessage[]): AgentFileChange[] {
  const calls = new Map<string, { tool: string; path: string }>();
  const read = new Set<string>();
  const changes = new Map<string, AgentFileChange>();
  for (const message of messages) {
    if ((message.type !== "assistant" && message.type !== "user") || !Array.isArray(message.message.content)) continue;
    const at = message._createdAt ?? 0;
    for (const block of message.message.content) {
      if (block.type === "tool_use" && (block.name === "Read" || writesFiles(block.name)) && isRecord(block.input)) {
        const path = block.input.file_path ?? block.input.notebook_path ?? block.input.path;
        if (typeof path === "string") calls.set(block.id, { tool: block.name, path });
      }
      for (const { path } of (block.type === "tool_result" && block.riziroFileChanges) || []) {
        const known = changes.get(path);
        changes.set(path, known ? { ...known, at } : { path, kind: "edited", at, isByCommand: true });
      }
      const call = block.type === "tool_result" && !block.is_error && calls.get(block.tool_use_id);
      if (!call) continue;
      const { tool, path } = call;
      const details = message.type === "user" && message.tool_use_result;
      const wasThere = tool !== "Write" || read.has(path) || (isRecord(details) && details.type === "update");
      const kind = changes.get(path)?.kind ?? (wasThere ? "edited" : "created");
      if (tool === "Read") read.add(path);
      else changes.set(path, { path, kind, at });
    }
  }
  return [...changes.values()].filter(({ path }) => !isAgentNote(path));
}
