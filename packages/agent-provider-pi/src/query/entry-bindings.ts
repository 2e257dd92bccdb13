// Which entry of the library's session holds which message of the stream.
import type { AssistantMessage } from "@earendil-works/pi-ai";
import type { SessionEntry } from "@earendil-works/pi-coding-agent";
import type { AgentQueryRequest } from "@riziro/agent-core/contract";

/** Each report is a write to disk. */
const REPORT_INTERVAL_MS = 1_000;

/** Before the library stores the reply; it keeps fields that it does not know, and sends them nowhere. */
export function markReply(reply: AssistantMessage, streamUuid: string): void {
  Object.assign(reply, { streamUuid });
}

export function uuidOfEntry(entry: SessionEntry): string | undefined {
  return entry.type === "message" ? (entry.message as { streamUuid?: string }).streamUuid : undefined;
}

export function createEntryBindings({ onPiEntryBindings }: Pick<AgentQueryRequest, "onPiEntryBindings">) {
  let untold: Record<string, string> = {};
  let toldAt = performance.now();

  function report(): void {
    if (Object.keys(untold).length === 0) return;
    toldAt = performance.now();
    try {
      onPiEntryBindings?.(untold);
      untold = {};
    } catch (error) {
      console.warn("[Pi adapter] 上报 Pi entry 绑定失败，下次 flush 重试:", error);
    }
  }

  function note(stored: readonly SessionEntry[]): void {
    for (const entry of stored) {
      const uuid = uuidOfEntry(entry);
      if (uuid) untold[uuid] = entry.id;
    }
    if (performance.now() - toldAt >= REPORT_INTERVAL_MS) report();
  }

  return { note, report };
}
