/**
 * What a person can do with their agents, in any session and without a window. Pages, phones and messengers call these
 * functions with what they were sent, so the checks are here; a refusal is thrown, in words for the person.
 */
import type { AgentJoinRequest, AgentSendRequest } from "@riziro/shared/messages";
import type { Approvals } from "../../approvals";
import { askCompanions } from "../companions";
import type { RunEntries } from "../entries";
import type { RunsPorts } from "../ports";
import { addedByPerson } from "../request/run-request";
import type { Asker, Turns } from "../turn";
import { NOT_RUNNING } from "../turn/joining-input";
import { createSessionChoices, type SessionChoices } from "./session-choices";

/** What can be said to a request stands in `shared/permissions`, for whoever shows it. */
type Requests = "pendingRequests" | "follow" | "answer";

export interface PersonActions extends Pick<Approvals, Requests>, SessionChoices {
  /** Begins a turn, and resolves as soon as the message is stored. With a `source` it is no page or phone that asks. */
  send(request: AgentSendRequest, asker?: Asker): Promise<void>;
  /** Gives a message to the turn that is running; one that only waits for a command makes way for it. Gives its id. */
  join(request: AgentJoinRequest, asker?: Asker): Promise<string>;
  /** Resolves when the session is free again. With a `runId` only that run is stopped. */
  stop(sessionId: string, runId?: string): Promise<"stopped" | "already_finished">;
}

interface PersonPorts extends Pick<RunsPorts, "sessions" | "approvals" | "companions"> {
  entries: Pick<RunEntries, "send">;
  turns: Pick<Turns, "ownerOf">;
}

export function createPersonActions({ sessions, approvals, companions, entries, turns }: PersonPorts): PersonActions {
  const { pendingRequests, follow, answer } = approvals;

  async function join(sent: AgentJoinRequest, asker?: Asker): Promise<string> {
    const request = addedByPerson(sent);
    const { sessionId, uuid, beginsNone = false } = request;
    const owner = turns.ownerOf(sessionId);
    if (!owner) throw new Error(NOT_RUNNING);
    if (owner.isWaiting && !beginsNone) await entries.send(sent, asker);
    else if (owner.isStopping && !owner.hasMadeWay) throw new Error("会话正在停止，无法追加消息");
    else {
      await owner.join(request).catch(async (refusal: unknown) => {
        // The message came while the agent was saying its last words, or behind what another turn begins with.
        if (!owner.hasMadeWay || beginsNone) throw refusal;
        await owner.released;
        await (turns.ownerOf(sessionId) ? join(sent, asker) : entries.send(sent, asker));
      });
    }
    return uuid;
  }

  return {
    pendingRequests,
    follow,
    answer,
    ...createSessionChoices(sessions, turns.ownerOf),
    send: entries.send,

    join,

    async stop(sessionId, runId) {
      const owner = turns.ownerOf(sessionId);
      const callOff = () => askCompanions(companions, (each) => each.callOff?.(sessionId)).includes(true);
      if (!owner && !runId && callOff()) return "stopped";
      if (!owner || (runId && runId !== owner.runId)) return "already_finished";
      await owner.stopAndWait("user");
      // What waited for the session would begin now.
      callOff();
      return "stopped";
    },
  };
}
