/**
 * Messages that a platform was told are safe. They lie on the disk until their turn has ended, so a quit or a kill loses
 * none, and none that comes again is taken twice.
 */
import { isRecord } from "@riziro/shared";
import type { MessagingPlatform } from "@riziro/shared/bots";
import type { ImChatBinding } from "@riziro/shared/messages";
import { createJsonDocument, diskReason } from "@riziro/storage/files";
import { KeychainWaiting, type SecretBox } from "@riziro/storage/secrets";
import type { HeardMessage } from "../platform";
import { isBinding } from "./bindings";

/** Platforms deliver again for hours, but only what they were not told of. */
const MOST_REMEMBERED = 500;

/** What messages were asked for as. Those that went together have the same. */
export interface AskedTurn {
  /** The last of its messages, by which the turn is found. */
  id: string;
  /** The chat may have gone on to another session since. */
  binding: ImChatBinding;
}

/**
 * What the run of a message is known by, and what version 0.1.0 called it. The bot belongs to it: two that are called by one
 * message each answer it.
 */
export const triggersOf = (source: MessagingPlatform, botId: string, messageId: string) =>
  [`${source}:${botId}:${messageId}`, `${source}:${messageId}`] as const;

interface Entry {
  id: string;
  at?: number;
  /** Sealed: with it come addresses at which anybody could speak for the bot. */
  record: string;
  /** The platform was asked for them when the message came. */
  names?: HeardNames;
  turn?: AskedTurn;
}
type HeardNames = Pick<HeardMessage, "senderName" | "groupName">;

interface InboxFile {
  known: readonly string[];
  waiting: readonly Entry[];
}

export type Inbox = ReturnType<typeof openInbox>;

const documentAt = (path: string) =>
  createJsonDocument<InboxFile>({
    path,
    parse(stored) {
      if (!isRecord(stored) || !Array.isArray(stored.known) || !Array.isArray(stored.waiting)) {
        throw new Error("不是消息列表");
      }
      return { known: stored.known.filter((id) => typeof id === "string"), waiting: stored.waiting.filter(isEntry) };
    },
    initial: () => ({ known: [], waiting: [] }),
    isCompact: true,
  });

/** What chats have asked for and have no answer to, for who does not keep the bot's line. */
export const askedTurnsIn = (path: string): readonly AskedTurn[] =>
  documentAt(path)
    .read()
    .value.waiting.flatMap(({ turn }) => turn ?? []);

export function openInbox(path: string, secrets: SecretBox) {
  const document = documentAt(path);
  let { known, waiting } = document.read().value;
  /** What the disk does not take is remembered until the quit, or until it takes the next change. */
  function store(): void {
    try {
      document.write({ known, waiting }, { sharesFlush: true });
    } catch (error) {
      console.warn(`[Bridge] 消息没能保存: ${diskReason(error)}`);
    }
  }

  return {
    knows: (id: string) => known.includes(id),
    add({ id, record, senderName, groupName }: Pick<HeardMessage, "id" | "record"> & HeardNames): void {
      known = [...known, id].slice(-MOST_REMEMBERED);
      const sealed = secrets.encryptToken(JSON.stringify(record));
      waiting = [...waiting, { id, at: Date.now(), record: sealed, names: { senderName, groupName } }];
      store();
    },
    /** Before the turn begins: after a kill it is known which messages were in it. */
    askedFor(ids: readonly string[], turn: AskedTurn): void {
      waiting = waiting.map((entry) => (ids.includes(entry.id) ? { ...entry, turn } : entry));
      store();
    },
    done(ids: readonly string[]): void {
      const rest = waiting.filter(({ id }) => !ids.includes(id));
      if (rest.length === waiting.length) return;
      waiting = rest;
      store();
    },
    /** The messages that wait, in the order in which they came. */
    list: () =>
      waiting.flatMap(({ id, at = Date.now(), record: sealed, names, turn }) =>
        recordsIn(sealed, secrets).map((record) => ({ id, at, record, names, turn })),
      ),
  };
}

/** None as long as the keychain does not answer. */
function recordsIn(sealed: string, secrets: SecretBox): unknown[] {
  try {
    return [JSON.parse(secrets.decryptToken(sealed))];
  } catch (error) {
    return error instanceof KeychainWaiting ? [] : [undefined];
  }
}

const isEntry = (entry: unknown): entry is Entry =>
  isRecord(entry) &&
  typeof entry.id === "string" &&
  typeof entry.record === "string" &&
  (entry.names === undefined || isRecord(entry.names)) &&
  (entry.turn === undefined || isTurn(entry.turn));
const isTurn = (turn: unknown) => isRecord(turn) && typeof turn.id === "string" && isBinding(turn.binding);
