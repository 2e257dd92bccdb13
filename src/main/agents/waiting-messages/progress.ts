import { promptTextOf, type SDKMessage } from "@riziro/shared/agent-messages";
import type { AgentStreamPayload, RunCompletion } from "@riziro/shared/messages";
import { resolveMessageAuthorForDisplay } from "@riziro/shared/provenance";

/** What follows a stop or a failure would build on work that was not done. */
const hasEndedWell = ({ stoppedByUser, outcomeStatus = "completed" }: RunCompletion) =>
  !stoppedByUser && outcomeStatus === "completed";

/** A goal that was stopped begins another round only when they let it go on. */
const tellsOfPerson = (message: SDKMessage) =>
  message._goalIteration !== undefined ||
  (promptTextOf(message) !== undefined && resolveMessageAuthorForDisplay(message._provenance).type === "user");

export type Progress = ReturnType<typeof createProgress>;

/**
 * Knows in which sessions waiting messages follow each other by themselves. In all others they rest: after a restart, a stop or
 * a failure, until the person says something there or lets a goal go on.
 */
export function createProgress(ports: { isRunning(sessionId: string): boolean; changed(sessionId: string): void }) {
  const going = new Set<string>();
  /** Sessions that the person is stopping, and whether they have written on since: that is not meant by the stop. */
  const stopping = new Map<string, boolean>();
  /** The last run of each session that has ended. */
  const ended = new Map<string, string>();

  function set(sessionId: string, goesOn: boolean): void {
    if (going.has(sessionId) === goesOn) return;
    if (goesOn) going.add(sessionId);
    else going.delete(sessionId);
    ports.changed(sessionId);
  }

  return {
    goesOn: (sessionId: string) => going.has(sessionId),
    lastRunOf: (sessionId: string) => ended.get(sessionId),
    goOn(sessionId: string): void {
      if (stopping.has(sessionId)) stopping.set(sessionId, true);
      set(sessionId, true);
    },
    rest: (sessionId: string) => set(sessionId, false),
    /** The person stops whatever runs there. */
    stop(sessionId: string): void {
      if (ports.isRunning(sessionId)) stopping.set(sessionId, false);
      set(sessionId, false);
    },
    /**
     * Answers whether a turn can begin now. To the person one ends with the agent's answer, whatever goes on in the
     * background.
     */
    hear(sessionId: string, payload: AgentStreamPayload): boolean {
      if (payload.kind === "sdk_message") {
        // A turn that is stopped at once still tells the message with which it began.
        if (!stopping.has(sessionId) && tellsOfPerson(payload.message)) set(sessionId, true);
      } else if (payload.kind === "run_complete") {
        const { completion } = payload;
        if (completion.runId) ended.set(sessionId, completion.runId);
        // The person may stop it elsewhere, such as on a phone.
        if (!hasEndedWell(completion) && !stopping.get(sessionId)) set(sessionId, false);
        return completion.backgroundTasksPending === true;
      } else if (payload.kind === "riziro_event" && payload.event.type === "run_idle") {
        stopping.delete(sessionId);
        return true;
      }
      return false;
    },
  };
}
