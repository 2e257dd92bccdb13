import { createKeyedQueue } from "@riziro/storage/work";
import { diskReason } from "@riziro/shared";
import type { ArgumentsOf, DraftChange, DraftKind } from "@riziro/shared/messages";
import type { AgentMessage } from "@riziro/shared/waiting-messages";

export interface StoredLists {
  /** Null when there is none. */
  read(kind: DraftKind, key: string): Promise<unknown>;
  write(kind: DraftKind, changes: readonly DraftChange[]): Promise<void>;
}

type Messages = readonly AgentMessage[];

const KIND = "waiting-messages";

export type WaitingLists = ReturnType<typeof createLists>;

/** What waits in each session, on the disk. `told` hears each list when it is new, in order. */
export function createLists(stored: StoredLists, told: (sessionId: string, messages: Messages) => void) {
  const queue = createKeyedQueue();
  /** Sessions in which something waits, as far as this start has looked. */
  const filled = new Set<string>();

  async function read(sessionId: string): Promise<Messages> {
    const kept = (await stored.read(KIND, sessionId)) as { messages?: Messages } | null;
    return note(sessionId, kept?.messages ?? []);
  }
  function note(sessionId: string, messages: Messages): Messages {
    if (messages.length > 0) filled.add(sessionId);
    else filled.delete(sessionId);
    return messages;
  }

  return {
    isFilled: (sessionId: string) => filled.has(sessionId),
    read: (sessionId: string) => queue.run(sessionId, () => read(sessionId)),
    /** What else is known of its messages has changed. */
    showAnew(sessionId: string): void {
      queue
        .run(sessionId, async () => {
          // Somebody may have emptied it past us, with the session's drafts.
          const wasFilled = filled.has(sessionId);
          const messages = await read(sessionId);
          if (wasFilled || messages.length > 0) told(sessionId, messages);
        })
        .catch((error: unknown) => console.error(`[消息队列] 暂时无法读取: ${sessionId}`, diskReason(error)));
    },
    change: (sessionId: string, edit: (messages: Messages) => Messages) =>
      queue.run(sessionId, async () => {
        const messages = edit(await read(sessionId));
        await stored.write(KIND, [[sessionId, messages.length > 0 ? { messages } : null]]);
        told(sessionId, note(sessionId, messages));
      }),
  };
}

export function moved(
  messages: readonly AgentMessage[],
  id: string,
  targetId: string,
  place: ArgumentsOf<"waiting-messages:move">[3],
): readonly AgentMessage[] {
  const message = messages.find((each) => each.id === id);
  const others = messages.filter((each) => each !== message);
  const at = others.findIndex((each) => each.id === targetId);
  return message && at >= 0 ? others.toSpliced(at + Number(place === "after"), 0, message) : messages;
}
