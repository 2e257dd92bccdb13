/**
 * The messages of one conversation: a file with one message in each line, in the order in which they were written.
 * The tree is carried by `parentId` alone. A new message is one more line; only who removes messages from the middle
 * writes the file anew. A line that cannot be read is passed over and stays in the file.
 */
import { closeSync, existsSync, fdatasyncSync, ftruncateSync, openSync, readFileSync, statSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { dirname } from "node:path";
import type { ConversationMessage } from "@riziro/shared/conversations";
import { atomicWriteFile, atomicWriteFileSync, createLineLog, fileStamp, readBytesAtOnce, tellDamage } from "../files";
import { flushFolderSync } from "../files/durable-write";
import { readLineBatches, type FileLine } from "../files/line-batches";
import { createPacedReader } from "../files/paced-lines";
import type { MessageLines } from "./message-lines";
import { messageInLine, type PlacedMessage } from "./placed-message";
import { loadStoredTree, readStoredTree, type StoredTree } from "./stored-tree";

export interface MessageLog {
  /** The whole tree. It stays in memory as long as the file is the same. */
  tree(): StoredTree;
  /** Reads the tree into memory without holding up other work. */
  loadTree(): Promise<void>;
  /** For work that others can come between: what it answers throws when the file is no longer as it is now. */
  expectUnchanged(): () => void;
  /** Gives every message of the tree its preview. */
  readPreviews(): void;
  /** For who needs only the newest messages: the tree when it is known, else first a few of them and then more. */
  newest(): Generator<StoredTree>;
  /** The messages at these places, in batches. One whose text is damaged is left out. */
  read(places: readonly PlacedMessage[]): Generator<ConversationMessage[]>;
  /** The message is on the disk when this returns. */
  append(message: ConversationMessage): void;
  /** Undoes the `append` that has just been made. */
  takeBack(id: string): void;
  /**
   * The rest of the file stays as it is, also what cannot be read of it. Nothing comes between `lastStep` and the
   * change, and when it throws there is none.
   */
  remove(ids: ReadonlySet<string>, lastStep: () => void): Promise<void>;
  /** Writes their parents into the messages of a legacy log. */
  writeParents(): void;
  /** The `localPath` of every attachment that a message names. */
  attachmentPaths(): Set<string>;
  /** These paths for some of the messages, without holding up other work. */
  loadAttachmentPaths(ofMessages: (id: string) => boolean): Promise<Set<string>>;
}

/** How much of the end of a log is searched for its newest messages. */
const NEWEST_BYTES = [16, 128, 1024, 8192].map((size) => size * 1024);
const PREVIEW_LENGTH = 100;
const PATH_KEY = Buffer.from('"localPath"');
/** Neighbours in the file are read together, up to this size. */
const BATCH_BYTES = 1024 * 1024;

export function createMessageLog(path: string, lines: MessageLines): MessageLog {
  let known: { stamp: string | undefined; tree: StoredTree } | undefined;

  const tellLostMessages = () => tellDamage({ path, loss: "有消息无法读取，对话里看不到它们" });

  function tree(): StoredTree {
    const stamp = fileStamp(path);
    return known && known.stamp === stamp ? known.tree : keep(stamp, readStoredTree(path, lines));
  }

  async function loadTree(): Promise<void> {
    const stamp = fileStamp(path);
    if (known && known.stamp === stamp) return;
    const found = await loadStoredTree(path, lines);
    if (stamp === fileStamp(path)) keep(stamp, found);
  }

  function keep(stamp: string | undefined, found: StoredTree): StoredTree {
    if (found.damagedLines > 0) tellLostMessages();
    if (found.damagedLines > 0 && found.messages.size === 0) throw new Error("对话消息损坏，拒绝迁移或修改");
    known = { stamp, tree: found };
    return found;
  }

  function* newest(): Generator<StoredTree> {
    if (known && known.stamp === fileStamp(path)) {
      yield known.tree;
      return;
    }
    const size = statSync(path, { throwIfNoEntry: false })?.size ?? 0;
    for (const bytes of NEWEST_BYTES) if (bytes < size) yield readStoredTree(path, lines, size - bytes);
  }

  function* read(places: readonly PlacedMessage[]): Generator<ConversationMessage[]> {
    if (places.length === 0) return;
    const file = openSync(path, "r");
    try {
      for (const group of neighbours(places)) {
        const start = group[0]!.start;
        const bytes = readBytesAtOnce(file, start, group.at(-1)!.end);
        yield group.flatMap((place) => {
          const line = bytes.subarray(place.start - start, place.end - start);
          const { message } = lines.parse(line, place.parentId);
          if (!message && messageInLine({ start: place.start, bytes: line })?.id === place.id) tellLostMessages();
          // Between two batches others may remove messages and write new ones in their place.
          return message?.id === place.id ? message : [];
        });
      }
    } finally {
      closeSync(file);
    }
  }

  function readPreviews(): void {
    const { messages } = tree();
    const unread = [...messages.values()].filter(({ preview }) => preview === undefined);
    for (const batch of read(unread)) {
      for (const { id, content } of batch) {
        const place = messages.get(id);
        // A copy: a piece of a text would keep all of it in memory.
        const preview = Buffer.from(content.slice(0, PREVIEW_LENGTH), "utf16le").toString("utf16le");
        if (place) place.preview = preview;
      }
    }
  }

  function append(message: ConversationMessage): void {
    const before = fileStamp(path);
    const line = Buffer.from(lines.serialize(message));
    createLineLog(path).append([line.toString()]);
    flush(path);
    if (before === undefined) flushFolderSync(dirname(path));

    if (!known || known.stamp !== before) return;
    const place = messageInLine({ start: statSync(path).size - line.length - 1, bytes: line });
    if (!place) return;
    known.tree.hasRepeatedIds ||= known.tree.messages.has(place.id);
    known.tree.messages.set(place.id, place);
    known.stamp = fileStamp(path);
  }

  function rewrite(lineFor: (line: FileLine) => string | Buffer | undefined): void {
    const kept: Buffer[] = [];
    for (const batch of readLineBatches(path)) {
      for (const line of batch) {
        const next = lineFor(line);
        if (next !== undefined) kept.push(Buffer.from(next), Buffer.from("\n"));
      }
    }
    atomicWriteFileSync(path, Buffer.concat(kept));
  }

  function rewriteWithout(ids: ReadonlySet<string>): void {
    const isAnythingLeft = ids.size < tree().messages.size;
    rewrite((line) => {
      const id = messageInLine(line)?.id ?? lines.parse(line.bytes, null).message?.id;
      return isAnythingLeft && !(id && ids.has(id)) ? line.bytes : undefined;
    });
  }

  /** For messages behind which nothing else stands: what lies before them need not be written again. */
  function cutOffEnd(ids: ReadonlySet<string>, lastStep?: () => void): boolean {
    const { messages, damagedLines, hasRepeatedIds } = tree();
    const places = [...messages.values()];
    const first = places.findIndex(({ id }) => ids.has(id));
    const isEnd = first !== -1 && places.length - first === ids.size && damagedLines === 0 && !hasRepeatedIds;
    if (!isEnd || !known) return false;
    lastStep?.();
    flush(path, places[first]!.start);
    for (const id of ids) messages.delete(id);
    known.stamp = fileStamp(path);
    return true;
  }

  /** Where every line is a known message, what stays is copied in a few large pieces. */
  async function cutOut(gone: readonly PlacedMessage[], lastStep: () => void): Promise<void> {
    const bytes = await readFile(path);
    const kept = [...gone, undefined].map((place, index) =>
      bytes.subarray(index === 0 ? 0 : gone[index - 1]!.end + 1, place?.start),
    );
    await atomicWriteFile(
      path,
      kept.filter((piece) => piece.length > 0),
      0o600,
      lastStep,
    );
    await loadTree();
  }

  return {
    tree,
    loadTree,
    readPreviews,
    newest,
    read,
    append,

    expectUnchanged() {
      const stamp = fileStamp(path);
      return () => {
        if (fileStamp(path) !== stamp) throw new Error("对话刚刚有了新的变化，没有删除任何消息，请再试一次");
      };
    },

    takeBack(id) {
      const ids = new Set([id]);
      if (!cutOffEnd(ids)) rewriteWithout(ids);
    },

    async remove(ids, lastStep) {
      if (cutOffEnd(ids, lastStep)) return;
      const { messages, damagedLines, hasRepeatedIds, isLegacy } = tree();
      const gone = [...messages.values()].filter(({ id }) => ids.has(id));
      if (damagedLines === 0 && !hasRepeatedIds && !isLegacy && ids.size < messages.size) return cutOut(gone, lastStep);
      lastStep();
      rewriteWithout(ids);
    },

    writeParents() {
      let previousId: string | null = null;
      rewrite(({ bytes }) => {
        const { message } = lines.parse(bytes, previousId);
        if (!message) return bytes;
        previousId = message.id;
        return lines.serialize(message);
      });
    },

    async loadAttachmentPaths(ofMessages) {
      const paths = new Set<string>();
      for await (const { bytes } of createPacedReader()(path, { holding: new RegExp(PATH_KEY.toString()) })) {
        const { message } = lines.parse(bytes, null);
        if (message && ofMessages(message.id)) message.attachments?.forEach(({ localPath }) => paths.add(localPath));
      }
      return paths;
    },

    attachmentPaths() {
      const paths = new Set<string>();
      const bytes = existsSync(path) ? readFileSync(path) : Buffer.alloc(0);
      // Few messages have attachments: only their lines are looked at.
      for (let found = bytes.indexOf(PATH_KEY); found !== -1;) {
        const lineEnd = bytes.indexOf("\n", found);
        const end = lineEnd === -1 ? bytes.length : lineEnd;
        const { message } = lines.parse(bytes.subarray(bytes.lastIndexOf("\n", found) + 1, end), null);
        message?.attachments?.forEach(({ localPath }) => paths.add(localPath));
        found = bytes.indexOf(PATH_KEY, end);
      }
      return paths;
    },
  };
}

function* neighbours(places: readonly PlacedMessage[]): Generator<PlacedMessage[]> {
  let group: PlacedMessage[] = [];
  for (const place of places) {
    const [first] = group;
    const isNear = first && place.start > group.at(-1)!.start && place.end - first.start <= BATCH_BYTES;
    if (first && !isNear) {
      yield group;
      group = [];
    }
    group.push(place);
  }
  if (group.length > 0) yield group;
}

/** Everything is on the disk when this returns; with a size, everything up to there. */
function flush(path: string, size?: number): void {
  const file = openSync(path, "r+");
  try {
    if (size !== undefined) ftruncateSync(file, size);
    fdatasyncSync(file);
  } finally {
    closeSync(file);
  }
}
