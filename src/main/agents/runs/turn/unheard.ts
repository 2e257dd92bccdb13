/**
 * What a turn has taken and its agent has not read. A stop, a limit or a failure can come first, and the conversation
 * shows the message all the same: a note in the log has the next turn tell it.
 */
import { randomUUID } from "node:crypto";
import { unheardNote, type SDKSystemMessage } from "@riziro/shared/agent-messages";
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
      const said = [...unheard.values()].filter(isForNextTurn).map(({ uuid }) => uuid);
      return said.length > 0 ? unheardNote(said, randomUUID()) : undefined;
    },
  };
}

/** A command is over with its turn, and a goal asks again by itself. */
const isForNextTurn = ({ taskNotice, goalIteration, userMessage }: Said) =>
  !taskNotice && !goalIteration && userMessage.trim() !== "/compact";
