/** How much of its model's window each session fills. */
import type { PageMessages } from "@riziro/desktop";
import type { AgentStreamPayload, ContextUsageReading } from "@riziro/shared/messages";
import type { TurnCompanion } from "../runs";
import type { Sessions } from "../../workplace/sessions";
import { contextUsageFromMessage, isCompactBoundary } from "./reading";
import { createStoredReadings, type SessionLogs } from "./stored-reading";

export interface ContextUsage {
  companion: TurnCompanion;
  /** Before a payload is delivered: a message that changes the reading takes the new one along. */
  observe(sessionId: string, payload: AgentStreamPayload): void;
  /** What the runtime of a running turn has named, and when. */
  windowOf(sessionId: string): TrackedWindow | undefined;
  /** How much of its model's window the session fills, from 0 to 1; undefined when nobody knows. */
  shareOf(sessionId: string): Promise<number | undefined>;
  registerHandlers(messages: PageMessages): void;
}

interface TrackedWindow {
  contextWindow: number;
  contextUpdatedAt: number;
}

interface RunningUsage {
  window?: TrackedWindow;
  reading?: ContextUsageReading | undefined;
  /** From then on, what is stored is out of date, also when there is no reading. */
  hasChanged?: boolean;
}

export function createContextUsage(sessions: SessionLogs & Pick<Sessions, "getSession">): ContextUsage {
  const stored = createStoredReadings(sessions);
  const running = new Map<string, RunningUsage>();

  async function readingOf(sessionId: string): Promise<ContextUsageReading | undefined> {
    const usage = running.get(sessionId);
    return usage?.hasChanged ? usage.reading : ((await stored.read(sessionId)) ?? undefined);
  }

  return {
    async shareOf(sessionId) {
      // What came from the provider's cache is part of the input.
      const { contextWindow, inputTokens = 0 } = (await readingOf(sessionId)) ?? {};
      return contextWindow ? inputTokens / contextWindow : undefined;
    },

    companion: {
      name: "上下文用量统计",
      begin({ session: { id }, emit }) {
        const usage: RunningUsage = {};
        running.set(id, usage);
        return {
          query: { onContextWindow: (contextWindow) => emit({ type: "context_window", contextWindow }) },
          async end({ persistence }) {
            // What is remembered must not run ahead of the log. Without it, the log's end is read.
            if (usage.hasChanged && persistence?.status !== "failed") await stored.keep(id, usage.reading);
            if (running.get(id) === usage) running.delete(id);
          },
        };
      },
    },

    observe(sessionId, payload) {
      const usage = running.get(sessionId);
      if (!usage) return;
      if (payload.kind === "riziro_event" && payload.event.type === "context_window") {
        usage.window = { contextWindow: payload.event.contextWindow, contextUpdatedAt: Date.now() };
      }
      if (payload.kind !== "sdk_message") return;
      const reading = contextUsageFromMessage(usage.reading, payload.message, usage.window?.contextWindow, Date.now());
      if (!reading && !isCompactBoundary(payload.message)) return;
      if (reading) payload.contextUsage = reading;
      // After a crash the log has all but the window, so that is kept early, and not once for each request.
      if (!usage.hasChanged) void stored.keep(sessionId, reading);
      Object.assign(usage, { reading, hasChanged: true });
    },

    windowOf: (sessionId) => running.get(sessionId)?.window,

    registerHandlers(messages) {
      messages.handle("agent:get-context-usage-snapshot", async (_, sessionId) => {
        if (typeof sessionId !== "string" || !sessions.getSession(sessionId)) return null;
        return (await readingOf(sessionId)) ?? null;
      });
    },
  };
}
