import { existsSync, rmSync } from "node:fs";
import type { ConversationMeta } from "@riziro/shared/conversations";
import { assertSafePathSegment, isSafePathSegment } from "@riziro/shared/paths";
import {
  assertHere,
  createJsonDocument,
  DocumentRefusal,
  fileStamp,
  isAway,
  leftRecords,
  separated,
  setAside,
  textOfRecord,
} from "../files";

/** The list of all conversations, in the order in which they were created. */
export interface ConversationList {
  /** False while somebody else works with the conversations: nothing of them is written here then. */
  isWritable(): boolean;
  /** For changes that begin elsewhere than in the list. */
  assertWritable(): void;
  /** Throws when the list cannot be read: it is not empty then, and nothing may be written in its place. */
  all(): readonly ConversationMeta[];
  find(id: string): ConversationMeta | undefined;
  /** Throws when there is no such conversation. */
  get(id: string): ConversationMeta;
  replace(conversations: readonly ConversationMeta[]): void;
  /** Lays the changes over the record of a conversation. */
  change(id: string, changes: Partial<ConversationMeta>): ConversationMeta;
  /** Frees the room that the next version needs; the present one becomes the backup with it. */
  giveUpBackup(): void;
  /** What can still be told of the conversations when the list itself cannot be read. */
  readableRecords(): ConversationMeta[];
  /** Keeps the files that cannot be read under other names and begins anew with these records. */
  startOver(conversations: readonly ConversationMeta[]): void;
}

interface ConversationIndex {
  version: 1;
  conversations: ConversationMeta[];
}

interface ConversationListOptions {
  path: string;
  /** Whether there are logs that a list would name. */
  hasLogs(): boolean;
}

export function createConversationList({ path, hasLogs }: ConversationListOptions): ConversationList {
  const document = createJsonDocument<ConversationIndex>({
    path,
    isRebuilt: true,
    parse: parseIndex,
    initial: () => ({ version: 1, conversations: [] }),
    encode: ({ version, conversations }) => [
      Buffer.from(`{"version":${version},"conversations":[`),
      ...separated(conversations.map(textOfRecord), ","),
      Buffer.from("]}"),
    ],
  });
  const versions = [path, `${path}.tmp`, `${path}.bak`];
  let known: { stamp: string; index: ConversationIndex } | undefined;

  function read(): ConversationIndex {
    if (known && known.stamp === fileStamp(path)) return known.index;
    const { state, value } = document.read();
    if (state === "damaged" || (state === "missing" && hasLogs())) throw new Error("对话索引损坏，拒绝覆盖");
    checkEntries(value.conversations);
    remember(value);
    return value;
  }

  function remember(index: ConversationIndex): void {
    const stamp = fileStamp(path);
    known = stamp === undefined ? undefined : { stamp, index };
  }

  function write(index: ConversationIndex): void {
    document.write(index);
    remember(index);
  }

  function replace(conversations: readonly ConversationMeta[]): void {
    write({ ...read(), conversations: [...conversations] });
  }

  const find = (id: string) => read().conversations.find((conversation) => conversation.id === id);

  function get(id: string): ConversationMeta {
    const conversation = find(id);
    if (!conversation) throw new Error(`对话不存在: ${id}`);
    return conversation;
  }

  return {
    isWritable: () => !isAway(path),
    assertWritable: () => assertHere(path),
    all: () => read().conversations,
    find,
    get,
    replace,

    change(id, changes) {
      const current = get(id);
      const next = { ...current, ...changes, id };
      replace(read().conversations.map((conversation) => (conversation === current ? next : conversation)));
      return next;
    },

    giveUpBackup: () => rmSync(`${path}.bak`, { force: true }),

    readableRecords: () => [...leftRecords(versions.toReversed(), isListed).values()],

    startOver(conversations) {
      versions.filter((version) => existsSync(version)).forEach(setAside);
      write({ version: 1, conversations: [...conversations] });
    },
  };
}

/** Throws when it cannot be used as the name of a file, or reaches further than that. */
export function assertConversationId(id: unknown): string {
  return assertSafePathSegment(id, "对话 ID");
}

function parseIndex(stored: unknown): ConversationIndex {
  if (typeof stored !== "object" || stored === null || Array.isArray(stored)) throw new Error("no index");
  const { version, conversations } = stored as Partial<Record<keyof ConversationIndex, unknown>>;
  if (version !== 1) throw new DocumentRefusal("不支持的对话索引版本，拒绝读取或覆盖");
  if (!Array.isArray(conversations)) throw new Error("no list");
  return stored as ConversationIndex;
}

function checkEntries(conversations: readonly unknown[]): void {
  const ids = new Set<string>();
  for (const entry of conversations) {
    if (!isConversation(entry) || ids.has(entry.id)) throw new Error("对话索引条目损坏");
    ids.add(assertConversationId(entry.id));
  }
}

const isListed = (entry: object): entry is ConversationMeta => isConversation(entry) && isSafePathSegment(entry.id);

export function isConversation(entry: unknown): entry is ConversationMeta {
  if (typeof entry !== "object" || entry === null) return false;
  const { title, createdAt, updatedAt, workspaceId } = entry as Partial<Record<keyof ConversationMeta, unknown>>;
  const hasWorkspace = workspaceId !== undefined && workspaceId !== null;
  return (
    typeof title === "string" &&
    Number.isFinite(createdAt) &&
    Number.isFinite(updatedAt) &&
    (!hasWorkspace || isSafePathSegment(workspaceId))
  );
}
