/**
 * Messages that a platform was told are safe. They lie on the disk until their turn has ended, so a quit or a kill loses
 * none, and none that comes again is taken twice.
 */
import { isRecord } from "@riziro/shared";
import { createJsonDocument, diskReason } from "@riziro/session-store/files";
import type { SecretBox } from "@riziro/session-store/secrets";
import type { HeardMessage } from "../platform";

/** Platforms deliver again for hours, but only what they were not told of. */
const MOST_REMEMBERED = 500;

interface Entry {
  id: string;
  at?: number;
  /** Sealed: with it come addresses at which anybody could speak for the bot. */
  record: string;
}

interface InboxFile {
  known: readonly string[];
  waiting: readonly Entry[];
}

export type Inbox = ReturnType<typeof openInbox>;

export function openInbox(path: string, secrets: SecretBox) {
  const document = createJsonDocument<InboxFile>({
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
    add({ id, record }: Pick<HeardMessage, "id" | "record">): void {
      known = [...known, id].slice(-MOST_REMEMBERED);
      waiting = [...waiting, { id, at: Date.now(), record: secrets.encryptToken(JSON.stringify(record)) }];
      store();
    },
    done(ids: readonly string[]): void {
      const rest = waiting.filter(({ id }) => !ids.includes(id));
      if (rest.length === waiting.length) return;
      waiting = rest;
      store();
    },
    /** The records of those that wait, in the order in which they came. */
    records: (): { id: string; at: number; record: unknown }[] =>
      waiting.map(({ id, at = Date.now(), record }) => ({ id, at, record: recordIn(record, secrets) })),
  };
}

function recordIn(sealed: string, secrets: SecretBox): unknown {
  try {
    return JSON.parse(secrets.decryptToken(sealed)) as unknown;
  } catch {
    return undefined;
  }
}

const isEntry = (entry: unknown): entry is Entry =>
  isRecord(entry) && typeof entry.id === "string" && typeof entry.record === "string";
