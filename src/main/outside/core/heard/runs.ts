/**
 * The turns of one Core's sessions, as this desktop hears of them. Its windows share them as they share those of this
 * desktop: one window follows a session, and one that takes it over is told what was said so far.
 */
import type { DesktopWindow } from "@riziro/desktop";
import type { CoreRun, CoreSnapshot } from "@riziro/shared/core";
import type {
  AgentStreamPayload,
  CompletionFields,
  PersonRequest,
  RestoredStream,
  RiziroEvent,
  RunInitiator,
} from "@riziro/shared/messages";
import { fromWire, requestsIn, toWire } from "@riziro/shared/permissions";
import type { RunStream } from "../../../agents/runs";

export interface CoreRuns {
  /**
   * This window asks for the next turn of the session, and is to hear it, unless it is refused. Without one, the window
   * that shows the session is.
   */
  askedBy<Answer>(window: DesktopWindow | undefined, sessionId: string, ask: () => Promise<Answer>): Promise<Answer>;
  hear(sessionId: string, payload: AgentStreamPayload): void;
  /** In this desktop's own name. */
  tell(sessionId: string, event: RiziroEvent): void;
  isRunning(sessionId: string, runId?: string): boolean;
  /**
   * One of our windows has asked for the session's last turn, or for the next. What goes on by itself after that, for a goal
   * or with what others have brought, counts as asked by the same person.
   */
  isAskedHere(sessionId: string): boolean;
  /** Too much was missed: this is how everything stands now. */
  restore(snapshot: CoreSnapshot): void;
  replay(window: DesktopWindow, sessionIds?: readonly string[]): RestoredStream[];
}

/** From a failure to the end of the turn, and from there until its session is free. */
const LONGEST_LETTING_GO_MS = 10_000;

/** Nobody has asked anew. */
const GOES_ON: ReadonlySet<RunInitiator> = new Set(["goal", "delegation"]);

/** What waits for the person, and how its end is told. */
interface Waiting {
  sessionId: string;
  resolved: RiziroEvent;
}

export function createCoreRuns(openStream: (isActive: (sessionId: string) => boolean) => RunStream): CoreRuns {
  /** The run of each session. */
  const running = new Map<string, string>();
  const backlogs = new Map<string, { close(): void }>();
  const waiting = new Map<string, Waiting>();
  const awaited = new Map<string, NodeJS.Timeout>();
  const askers = new Map<string, DesktopWindow | undefined>();
  /** Whether it was the turn that runs, or an earlier one. */
  const askedHere = new Map<string, "now" | "before">();
  const stream = openStream((sessionId) => running.has(sessionId));

  function hear(sessionId: string, payload: AgentStreamPayload): void {
    const event = payload.kind === "riziro_event" ? payload.event : undefined;
    const begins = event?.type === "external_run_started";
    if (begins) running.set(sessionId, event.runId);
    const asker = askers.get(sessionId);
    const isNew = !backlogs.has(sessionId) && (begins || payload.kind === "sdk_message");
    if (askers.has(sessionId) && (begins || isNew)) {
      askedHere.set(sessionId, "now");
      askers.delete(sessionId);
    } else if (begins && event.initiator && !GOES_ON.has(event.initiator) && askedHere.get(sessionId) === "before") {
      askedHere.delete(sessionId);
    }
    if (isNew) backlogs.set(sessionId, stream.open(sessionId, asker));
    if (event) followRequests(sessionId, event);
    stream.emit(sessionId, payload);
    const runId = running.get(sessionId);
    if (payload.kind === "run_error" && runId) {
      const end = endOf({ status: "failed", failureReason: payload.error });
      awaitNext(sessionId, { type: "run_completed", sessionId, runId, ...end });
    }
    if (event?.type === "run_completed") {
      // The messages are the Core's: a page reads them there.
      stream.emit(sessionId, { kind: "run_complete", completion: { ...readEnd(event), sessionId, messages: [] } });
      awaitNext(sessionId, event.backgroundTasksPending ? undefined : { type: "run_idle", sessionId });
    }
    if (event?.type !== "run_idle") return;
    running.delete(sessionId);
    awaited.delete(sessionId);
    if (askedHere.has(sessionId)) askedHere.set(sessionId, "before");
    backlogs.get(sessionId)?.close();
    backlogs.delete(sessionId);
  }
  /** Not every Core says each of a run's last words. */
  function awaitNext(sessionId: string, next: RiziroEvent | undefined): void {
    const runId = running.get(sessionId);
    clearTimeout(awaited.get(sessionId));
    if (!runId || !next) return;
    const missing = () => running.get(sessionId) === runId && hearEvent(sessionId, next);
    awaited.set(sessionId, setTimeout(missing, LONGEST_LETTING_GO_MS).unref());
  }
  const hearEvent = (sessionId: string, event: RiziroEvent) => hear(sessionId, { kind: "riziro_event", event });

  function followRequests(sessionId: string, event: RiziroEvent): void {
    if ("requestId" in event && event.requestId) waiting.delete(event.requestId);
    const told = fromWire(event);
    if (told?.type === "asked")
      waiting.set(told.request.requestId, { sessionId, resolved: resolutionOf(told.request) });
  }

  return {
    async askedBy(window, sessionId, ask) {
      askers.set(sessionId, window);
      try {
        return await ask();
      } catch (error) {
        if (askers.get(sessionId) === window) askers.delete(sessionId);
        throw error;
      }
    },
    hear,
    tell: stream.emitEvent,
    isRunning: (sessionId, runId = running.get(sessionId)) => runId !== undefined && running.get(sessionId) === runId,
    isAskedHere: (sessionId) => askedHere.has(sessionId) || askers.has(sessionId),
    restore({ runs, pending }) {
      const last = new Map(runs.toSorted((a, b) => a.createdAt - b.createdAt).map((run) => [run.sessionRef, run]));
      for (const [sessionId, runId] of [...running]) {
        const run = runs.find(({ id }) => id === runId);
        if (run && isActive(run)) continue;
        const hasSuccessor = !run && last.has(sessionId);
        const end = endOf(hasSuccessor ? { status: "completed" } : run);
        hearEvent(sessionId, { type: "run_completed", sessionId, ...end, runId });
        hearEvent(sessionId, { type: "run_idle", sessionId });
      }
      for (const [sessionId, run] of last) {
        if (!isActive(run) || running.has(sessionId)) continue;
        const { id: runId, startedAt = run.createdAt, triggerId } = run;
        const start = { type: "external_run_started", source: "bridge", sessionId, runId, startedAt } as const;
        hearEvent(sessionId, { ...start, ...(triggerId && { triggerId }) });
      }

      const requests = pending.flatMap(requestsIn);
      const stillWaiting = new Set(requests.map(({ requestId }) => requestId));
      for (const [requestId, { sessionId, resolved }] of [...waiting]) {
        if (!stillWaiting.has(requestId)) hearEvent(sessionId, resolved);
      }
      for (const request of requests) {
        if (!waiting.has(request.requestId)) hearEvent(request.sessionId, toWire({ type: "asked", request }));
      }
    },
    replay: stream.replayActiveStreams,
  };
}

/** Another version of a Core may say other things, which no page would know what to do with. */
function readEnd({ outcomeStatus, resultErrors, stoppedByUser, ...end }: CompletionFields): CompletionFields {
  return {
    ...end,
    ...(/^(completed|failed|stopped)$/.test(String(outcomeStatus)) && { outcomeStatus }),
    ...(Array.isArray(resultErrors) && { resultErrors: resultErrors.filter((error) => typeof error === "string") }),
    stoppedByUser: stoppedByUser === true,
  };
}

const resolutionOf = ({ kind, requestId }: PersonRequest) =>
  toWire({ type: "settled", kind, requestId, behavior: "deny" });

const isActive = ({ status }: CoreRun): boolean => /^(queued|running|waiting)$/.test(status);

/** A Core that was restarted may know nothing of the run any more. */
function endOf(run?: Pick<CoreRun, "status" | "startedAt" | "failureReason">): CompletionFields {
  const { status = "failed", startedAt, failureReason } = run ?? {};
  const isStopped = status === "stopped";
  const end = { ...(startedAt && { startedAt }), stoppedByUser: isStopped };
  if (status === "completed") {
    return { ...end, outcomeStatus: "completed", resultSubtype: "success", endReason: "completed" };
  }
  if (isStopped) return { ...end, outcomeStatus: "stopped", endReason: "stopped_by_user" };
  return {
    ...end,
    outcomeStatus: "failed",
    resultSubtype: "error_during_execution",
    endReason: "unknown",
    endReasonLabel: failureReason || "Core 已重新启动，任务被中断；发送消息即可继续",
  };
}
