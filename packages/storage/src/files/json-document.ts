/**
 * One JSON file that is replaced whole. Beside the file `F` lie `F.tmp`, the next version until it is complete, and
 * `F.bak`, the previous one. So whenever a write is cut off, one of two versions can be read.
 *
 * Reading and writing are synchronous: nothing comes between reading a document, changing it and writing it back.
 */
import { copyFileSync, linkSync, lstatSync, readFileSync, rmSync, statSync } from "node:fs";
import { dirname } from "node:path";
import { diskReason } from "@riziro/shared";
import { assertHere, isAway } from "./away";
import { renamePatiently } from "./disk-names";
import { createFlushedFile, createWholeFile, ensureFolder, flushFolderSync } from "./durable-write";
import { setAside, tellDamage } from "./damage";
import { errorCode } from "./error-code";
import { createSharedFlush } from "./shared-flush";

interface JsonDocumentOptions<Value> {
  path: string;
  /**
   * Forms the value from what was stored. Throws when this is no such document; then it counts as damaged, unless
   * what is thrown is a `DocumentRefusal`.
   */
  parse(stored: unknown): Value;
  /** The value as long as nothing is stored. */
  initial(): Value;
  /** No file is changed, moved or repaired. */
  isReadOnly?: boolean;
  /**
   * For data that only a person can judge: a damaged file is refused like one of a newer version, and keeps its place
   * until somebody has repaired it or moved it away. Only then do its spares stand in for it. A text says what is
   * damaged.
   */
  refusesDamaged?: boolean | string;
  /** Its store makes it again from other files, and asks the person about that: its damage is no loss. */
  isRebuilt?: boolean;
  /** Git takes it away too, on a branch that does not have it. Then it is gone, and no spare brings it back. */
  isVersioned?: boolean;
  /** For data that only programs read: without line breaks and blanks. */
  isCompact?: boolean;
  /** For a large document of which each change touches little. */
  encode?(value: Value): string | readonly Uint8Array[];
}

/**
 * Says that a document is whole but not for this program, such as one of a newer version. Reading and writing fail
 * with it, no spare takes the document's place, and every file stays as it is.
 */
export class DocumentRefusal extends Error {}

export interface JsonDocument<Value> {
  /** Throws when the system does not let the file be read: that is no damage, and nothing takes its place. */
  read(): StoredDocument<Value>;
  /**
   * Throws when the new version is not on the disk; then the old one still is. The old one becomes the backup, unless
   * it `dropsSecret`: a key that was removed or replaced must not live on there.
   *
   * One of many changes `sharesFlush`: it outlives this program like any other, however that ends, but when others came
   * just before it, a power cut within half a second may take it.
   */
  write(value: Value, options?: { dropsSecret?: boolean; sharesFlush?: boolean }): void;
}

export interface StoredDocument<Value> {
  /**
   * "recovered": from a spare, the file itself was missing or damaged.
   * "missing": nothing was ever stored; the value is the initial one.
   * "damaged": something is stored and nothing of it can be read. The value is the initial one, and the files stay
   * until the next write sets them aside. A store whose data cannot be made again refuses to write then.
   */
  state: "stored" | "recovered" | "missing" | "damaged";
  value: Value;
}

export function createJsonDocument<Value>(options: JsonDocumentOptions<Value>): JsonDocument<Value> {
  const { path, refusesDamaged, isCompact = false } = options;
  const { encode = (value: Value) => JSON.stringify(value, null, isCompact ? 0 : 2) } = options;
  const candidate = `${path}.tmp`;
  const backup = `${path}.bak`;
  /** The file is known to be good, or known to be absent: it may become the backup of the next version. */
  let isSettled = false;
  const flush = createSharedFlush(path);

  function read(): StoredDocument<Value> {
    const found = find();
    isSettled = found.state === "stored" || found.state === "missing";
    if (found.state === "damaged" && !options.isRebuilt) {
      tellDamage({ path: found.unreadable[0]!, loss: "无法读取，里面的内容暂时没有了" });
    }
    if (found.state === "recovered" && !options.isReadOnly && !isAway(path)) {
      try {
        settle(found);
      } catch (error) {
        console.error(`[数据恢复] 恢复的内容暂时无法写回: ${path}`, error);
      }
    }
    return { state: found.state, value: found.value };
  }

  function write(value: Value, { dropsSecret = false, sharesFlush = false } = {}): void {
    if (options.isReadOnly) throw new Error(`只读文档不能写入: ${path}`);
    assertHere(path);
    const text = encode(value);
    ensureFolder(dirname(path));
    if (!isSettled) settle(find());
    const isFlushed = dropsSecret || !sharesFlush || flush.isDue();
    rmSync(candidate, { force: true });
    createWholeFile(candidate, text, { isFlushed });
    try {
      if (dropsSecret) rmSync(backup, { force: true });
      // One of the two versions is always safe from a power cut.
      else if (flush.isDone()) keepPrevious();
      renamePatiently(candidate, path);
    } catch (error) {
      // Left behind, the refused version could come back as the recovered one.
      rmSync(candidate, { force: true });
      throw error;
    }
    if (isFlushed) flushFolderSync(dirname(path));
    flush.replaced(isFlushed);
    if (!dropsSecret) return;
    try {
      createFlushedFile(backup, text);
    } catch (error) {
      console.warn(`[数据恢复] 更改已保存，但没能写入备份: ${backup}`, error);
    }
  }

  interface Found extends StoredDocument<Value> {
    /** The spare that holds the value. */
    source?: string;
    unreadable: string[];
  }

  function find(): Found {
    const main = readVersion(path, options.parse);
    if (refusesDamaged && (main.kind === "damaged" || main.kind === "blank")) {
      isSettled = false;
      const what = refusesDamaged === true ? "文件已损坏" : refusesDamaged;
      throw new DocumentRefusal(`${what}: ${path}`, { cause: main.cause });
    }
    if (main.kind === "good") {
      if (!isSettled) [candidate, backup].forEach(assertNoRefusal);
      return { state: "stored", value: main.value, unreadable: [] };
    }
    if (main.kind === "missing" && options.isVersioned) {
      return { state: "missing", value: options.initial(), unreadable: [] };
    }
    const spares = [candidate, backup].map((source) => ({ source, version: readSpare(source, options.parse) }));
    if (main.kind === "damaged") console.warn(`[数据恢复] 主索引文件损坏: ${path}`);
    const unreadable = main.kind === "missing" ? [] : [path];

    for (const { source, version } of spares) {
      if (version.kind === "good") {
        console.info(`[数据恢复] 从 ${source.slice(path.length)} 文件恢复: ${path}`);
        return { state: "recovered", value: version.value, source, unreadable };
      }
      if (version.kind === "damaged" && source === backup) console.error(`[数据恢复] .bak 文件也损坏: ${backup}`);
      // A torn candidate of a file that never was is a first write, cut off: it says nothing about damage.
      const isCutOffStart = source === candidate && main.kind === "missing";
      if (version.kind !== "missing" && !isCutOffStart) unreadable.push(source);
    }
    return { state: unreadable.length > 0 ? "damaged" : "missing", value: options.initial(), unreadable };
  }

  /** A spare that is not needed may be anything, but one that refuses must not be written over. */
  function assertNoRefusal(spare: string): void {
    try {
      readSpare(spare, options.parse);
    } catch (error) {
      if (error instanceof DocumentRefusal) throw error;
    }
  }

  /** Gives every file its place again: what is unreadable is set aside, what was recovered becomes the file. */
  function settle({ source, unreadable }: Found): void {
    const [kept] = unreadable.map(setAside);
    if (kept && source === backup) tellDamage({ path: kept, loss: "已换回之前的一版，最近的一次更改可能没有了" });
    if (source === backup) {
      rmSync(candidate, { force: true });
      createFlushedFile(candidate, readFileSync(backup));
    }
    if (source) {
      renamePatiently(candidate, path);
      flushFolderSync(dirname(path));
    }
    isSettled = true;
  }

  /** By a second name for the same file, so that the file is never missing. */
  function keepPrevious(): void {
    rmSync(backup, { force: true });
    try {
      linkSync(path, backup);
    } catch (error) {
      if (errorCode(error) === "ENOENT") return;
      copyFileSync(path, backup); // a file system without hard links
    }
  }

  return { read, write };
}

type Version<Value> = { kind: "good"; value: Value } | { kind: "missing" | "blank" | "damaged"; cause?: unknown };

/**
 * Spares are always our own. In a folder that others fill, a link in their place would show us what is not theirs.
 */
function readSpare<Value>(path: string, parse: (stored: unknown) => Value): Version<Value> {
  const found = lstatSync(path, { throwIfNoEntry: false });
  if (!found) return { kind: "missing" };
  if (found.isSymbolicLink()) return { kind: "damaged", cause: new Error(`不是普通文件: ${path}`) };
  return readVersion(path, parse);
}

function readVersion<Value>(path: string, parse: (stored: unknown) => Value): Version<Value> {
  let text: string;
  try {
    // The host would stand still for ever in front of a pipe.
    if (!statSync(path).isFile()) return { kind: "damaged", cause: new Error(`不是普通文件: ${path}`) };
    text = readFileSync(path, "utf8").trim();
  } catch (error) {
    const code = errorCode(error);
    if (code === "ENOENT") return { kind: "missing" };
    // What could not be read says nothing about its content.
    throw Object.assign(new Error(`暂时无法读取 ${path}：${diskReason(error)}`, { cause: error }), { code });
  }
  if (text === "") return { kind: "blank" };
  try {
    return { kind: "good", value: parse(JSON.parse(text)) };
  } catch (error) {
    if (error instanceof DocumentRefusal) throw error;
    return { kind: "damaged", cause: error };
  }
}
