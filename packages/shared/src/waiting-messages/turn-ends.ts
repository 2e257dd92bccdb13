import type { SDKMessage } from "../agent-messages";
import type { AgentStreamPayload, RunCompletion } from "../messages";
import { resolveMessageAuthorForDisplay } from "../provenance";

/** What follows a stop or a failure would build on work that was not done. */
const hasEndedWell = ({ stoppedByUser, outcomeStatus = "completed" }: RunCompletion) =>
  !stoppedByUser && outcomeStatus === "completed";

/** A goal that was stopped begins another round only when they let it go on. */
const tellsOfPerson = ({ _provenance, _goalIteration }: SDKMessage) =>
  resolveMessageAuthorForDisplay(_provenance).type === "user" || _goalIteration !== undefined;

/**
 * Hears what runs tell, and calls back when a message may go. Only the end of a turn lets one go, never idleness: so nothing
 * runs by itself after a restart. To the person it ends with the agent's answer, whatever goes on in the background.
 *
 * `stoppedSessions` are those in which the person has asked for a stop, and has neither sent anything since nor let a goal go on.
 */
export function createTurnEnds(
  stoppedSessions: Set<string>,
  mayGo: (sessionId: string, endedTurn: string) => void,
): (sessionId: string, payload: AgentStreamPayload) => void {
  const endedTurns = new Map<string, string>();
  return (sessionId, payload) => {
    const letGo = (turn: string) => void (stoppedSessions.has(sessionId) || mayGo(sessionId, turn));
    // The person may stop and go on elsewhere, such as on a phone.
    if (payload.kind === "run_complete" && payload.completion.stoppedByUser) stoppedSessions.add(sessionId);
    else if (payload.kind === "sdk_message" && tellsOfPerson(payload.message)) stoppedSessions.delete(sessionId);

    if (payload.kind === "run_complete" && hasEndedWell(payload.completion)) {
      const { runId, startedAt, backgroundTasksPending } = payload.completion;
      const turn = runId ?? String(startedAt);
      if (backgroundTasksPending) letGo(turn);
      else endedTurns.set(sessionId, turn);
    } else if (payload.kind === "riziro_event" && payload.event.type === "run_idle") {
      const turn = endedTurns.get(sessionId);
      endedTurns.delete(sessionId);
      if (turn) letGo(turn);
    }
  };
}
