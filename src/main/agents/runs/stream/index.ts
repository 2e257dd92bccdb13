/** How what runs tell reaches the windows: kept for a replay first, then delivered. */
import type { DesktopWindow, Release } from "@riziro/desktop";
import type { AgentStreamPayload, RestoredStream, RiziroEvent } from "@riziro/shared/messages";
import { fromWire } from "@riziro/shared/permissions";
import type { RunsPorts, RunWindows } from "../ports";
import { createBacklogs } from "./backlog";
import { createStreamBindingLog } from "./binding-log";
import { createWindowBindings } from "./window-bindings";

export interface RunStream {
  /** All that runs have to tell goes through here, at once and in the order in which it is told. */
  emit(sessionId: string, payload: AgentStreamPayload): void;
  emitEvent(sessionId: string, event: RiziroEvent): void;
  /** A turn begins, for the window that asked for it or else for the one that fits best. */
  open(sessionId: string, window?: DesktopWindow): { close(): void };
  /** Gives the window the named sessions, or all that nobody else has, and tells it what they have told so far. */
  replayActiveStreams(window: DesktopWindow, sessionIds?: readonly string[]): RestoredStream[];
  forget(sessionId: string): void;
  /** Hears all that runs tell, after the windows. */
  follow(listener: (sessionId: string, payload: AgentStreamPayload) => void): Release;
}

interface RunStreamPorts {
  windows: RunWindows;
  bindingLogPath: string;
  isActive(sessionId: string): boolean;
  contextUsage: RunsPorts["contextUsage"];
}

export function createRunStream({ windows, bindingLogPath, isActive, contextUsage }: RunStreamPorts): RunStream {
  const bindings = createWindowBindings(windows, createStreamBindingLog(bindingLogPath));
  const backlogs = createBacklogs((sessionId) => bindings.windowOf(sessionId) !== undefined);
  const followers = new Set<Parameters<RunStream["follow"]>[0]>();

  function emit(sessionId: string, payload: AgentStreamPayload): void {
    contextUsage.observe(sessionId, payload);
    backlogs.append(sessionId, payload);
    // A replay would bring back a turn that has been taken back.
    if (payload.kind === "riziro_event" && payload.event.type === "history_rewritten") backlogs.forget(sessionId);
    const window = bindings.windowOf(sessionId);
    if (window) deliver(window, sessionId, payload);
    // The session has not run since the start, and yet there is news of it: a picture ordered again, a turn taken back.
    else if (payload.kind === "riziro_event") windows.sendToAll("agent:stream:event", { sessionId, payload });
    if (changesActivity(payload)) {
      const hint = { sessionId };
      // The window that follows the run has just been told.
      if (window) windows.sendToOthers(window, "agent:session-activity-invalidated", hint);
      else windows.sendToAll("agent:session-activity-invalidated", hint);
    }
    for (const follower of followers) {
      try {
        follower(sessionId, payload);
      } catch (error) {
        console.error(`[EventBus] 监听者异常: sessionId=${sessionId}, payload.kind=${payload.kind}`, error);
      }
    }
  }

  return {
    emit,
    emitEvent: (sessionId, event) => emit(sessionId, { kind: "riziro_event", event }),
    open(sessionId, window) {
      if (window) bindings.bind(sessionId, window);
      else bindings.bindAny(sessionId);
      return backlogs.open(sessionId);
    },
    replayActiveStreams(window, sessionIds) {
      return [...new Set(sessionIds ?? backlogs.sessionIds())].flatMap((sessionId) => {
        if (!bindings.mayTake(sessionId, window, sessionIds !== undefined)) {
          // It has begun before this window was there to hear of it.
          if (isActive(sessionId)) window.send("agent:session-activity-invalidated", { sessionId });
          return [];
        }
        const payloads = backlogs.take(sessionId);
        const active = isActive(sessionId);
        if (!active && payloads.length === 0) return [];
        bindings.bind(sessionId, window);
        for (const payload of payloads) deliver(window, sessionId, payload);
        const hasTerminalEvent = payloads.some(
          (one) => one.kind === "run_complete" && !one.completion.backgroundTasksPending,
        );
        return { sessionId, active, hasTerminalEvent, ...contextUsage.windowOf(sessionId) };
      });
    },
    forget(sessionId) {
      backlogs.forget(sessionId);
      bindings.forget(sessionId);
    },
    follow(listener) {
      followers.add(listener);
      return () => void followers.delete(listener);
    },
  };
}

function deliver(window: DesktopWindow, sessionId: string, payload: AgentStreamPayload): void {
  try {
    window.send("agent:stream:event", { sessionId, payload });
  } catch (error) {
    console.error(`[EventBus] wc.send 失败: sessionId=${sessionId}, payload.kind=${payload.kind}`, error);
  }
}

const ACTIVITY_EVENTS = new Set<string>([
  "external_run_started",
  "run_completed",
  "run_idle",
  // A Core's words for the same.
  "runtime_started",
  "runtime_idle",
]);

/** Whether a run begins or ends, or waits for the person. Then the other windows ask how the session stands. */
function changesActivity(payload: AgentStreamPayload): boolean {
  if (payload.kind === "riziro_event")
    return ACTIVITY_EVENTS.has(payload.event.type) || fromWire(payload.event) !== undefined;
  return payload.kind === "run_complete" || payload.kind === "run_error";
}
