import type { AgentRuntimeAdapter } from "@riziro/agent-core/contract";
import { loadLibrary } from "./library";
import { startQuery, type ClaudePorts, type ClaudeQuery } from "./query";
import { textGuidance } from "./texts";
import { transcriptForm } from "./transcript-form";

/** A program for each query. It gets no channel's key: it speaks with its provider through a relay that adds it. */
export function createClaudeAdapter(ports: ClaudePorts): AgentRuntimeAdapter {
  const queries = new Map<string, ClaudeQuery>();

  return {
    guidance: { editArguments: "file_path + old_string/new_string", tools: textGuidance },
    transcriptForm,
    // What fails here fails again in the turn, where somebody hears of it.
    warmUp: () => void loadLibrary().catch(() => {}),

    async *query(request) {
      if (request.abortSignal.aborted) return;
      const query = startQuery(request, ports);
      queries.set(request.sessionId, query);
      request.abortSignal.addEventListener("abort", query.abort);
      try {
        yield* query.messages;
      } finally {
        // The program also ends for a reader who leaves early.
        query.abort();
        request.abortSignal.removeEventListener("abort", query.abort);
        if (queries.get(request.sessionId) === query) queries.delete(request.sessionId);
        await query.ended;
      }
    },

    abort: (sessionId) => queries.get(sessionId)?.abort(),

    async stopSubAgent(sessionId, taskId) {
      const query = queries.get(sessionId);
      if (!query) throw new Error("这个子代理已经结束");
      await query.stopSubAgent(taskId);
    },

    async joinTurn(sessionId, message, { interrupt, isCurrent, onAccepted }) {
      const query = queries.get(sessionId);
      const assertCurrent = (isStill = query?.takesInput() && isCurrent?.() !== false) => {
        if (!isStill) throw new Error("[Claude 适配器] 队列消息所属运行已失效");
      };
      assertCurrent();
      await query!.whenReady();
      assertCurrent();
      // The library's "now" would end the current step, and "next" is read right after that.
      const priority = interrupt ? "now" : "next";
      assertCurrent(await query!.send(message.message.content, priority, message.uuid, onAccepted));
      console.info(
        `[Claude 适配器] 队列消息已注入: sessionId=${sessionId}, uuid=${message.uuid}, priority=${priority}`,
      );
    },

    dispose() {
      for (const query of queries.values()) query.abort();
    },
  };
}
