/**
 * What a turn has taken and its agent has not read. A stop, a limit or a failure can come first, and the conversation
 * shows the message all the same: a note in the log has the next turn tell it.
 */
import { randomUUID } from "node:crypto";
import type { SDKSystemMessage } from "@riziro/shared/agent-messages";
import type { RunRequest } from "../request/run-request";

type Said = RunRequest & { uuid: string };

export type UnheardMessages = ReturnType<typeof createUnheardMessages>;

export function createUnheardMessages() {
  const unheard = new Map<string, Said>();
  return {
    add: (request: Said) => void unheard.set(request.uuid, request),
    hear: ({ uuid }: Said) => void unheard.delete(uuid),
    /** The background tasks of whose end the agent has not heard. */
    taskIds: () => [...unheard.values()].flatMap(({ taskNotice }) => taskNotice?.taskId ?? []),
    note(): SDKSystemMessage | undefined {
      const _unheard = [...unheard.values()].filter(isForNextTurn).map(({ uuid }) => uuid);
      if (_unheard.length === 0) return undefined;
      return { type: "system", subtype: "unheard_messages", _unheard, uuid: randomUUID(), _createdAt: Date.now() };
    },
  };
}

/** A command is over with its turn, and a goal asks again by itself. */
const isForNextTurn = ({ taskNotice, goalIteration, userMessage }: Said) =>
  !taskNotice && !goalIteration && userMessage.trim() !== "/compact";
