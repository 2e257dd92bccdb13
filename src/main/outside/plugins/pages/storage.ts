/** What each plugin keeps for itself: a record in a file of its own, which outlasts the plugin. */
import { readdir, readFile } from "node:fs/promises";
import { join } from "node:path";
import { setTimeout as wait } from "node:timers/promises";
import { createJsonDocument, type JsonDocument } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import { isPluginId } from "../packages";

const MOST_BYTES = 512 * 1024;
/** A page that writes with every move of the pointer writes one file for many of them. */
const gatheringMs = 30;
/** Writing takes no more than this part of the host's time, however much a page wants to keep. */
const mostTime = 1 / 20;

interface Stored {
  pluginId: string;
  document: JsonDocument<ReadonlyMap<string, string>>;
  /** As JSON, so that their sizes are known. */
  texts: Map<string, string>;
  bytes: number;
  saving: Promise<void> | undefined;
  /** How long the last write took. */
  writeMs: number;
}

export type PluginStorage = ReturnType<typeof createPluginStorage>;

export function createPluginStorage(folder: string) {
  const opened = new Map<string, Stored>();

  function open(pluginId: string): Stored {
    const existing = opened.get(pluginId);
    if (existing) return existing;
    const document = createJsonDocument<ReadonlyMap<string, string>>({
      path: join(folder, `${pluginId}.json`),
      initial: () => new Map(),
      parse: readTexts,
      encode: recordOf,
    });
    const texts = new Map(document.read().value);
    const stored: Stored = { pluginId, document, texts, bytes: bytesOf(texts), saving: undefined, writeMs: 0 };
    opened.set(pluginId, stored);
    return stored;
  }

  /** Resolves when it is on the disk. */
  function save(stored: Stored): Promise<void> {
    stored.saving ??= wait(Math.max(gatheringMs, stored.writeMs / mostTime)).then(() => write(stored));
    return stored.saving;
  }
  function write(stored: Stored): void {
    stored.saving = undefined;
    const begin = performance.now();
    try {
      stored.document.write(stored.texts, { sharesFlush: true });
      stored.writeMs = performance.now() - begin;
    } catch (error) {
      // After a failed write the plugin goes on with what is on the disk.
      opened.delete(stored.pluginId);
      throw error;
    }
  }

  return {
    get(pluginId: string, key: unknown): unknown {
      assertKey(key);
      const text = open(pluginId).texts.get(key);
      return text === undefined ? null : JSON.parse(text);
    },

    async set(pluginId: string, key: unknown, value: unknown): Promise<void> {
      assertKey(key);
      const text = asJson(value);
      const stored = open(pluginId);
      const bytes = stored.bytes - sizeIn(stored, key) + sizeOf(key, text);
      if (bytes > MOST_BYTES) throw new Error("插件私有存储不能超过 512 KB");
      stored.bytes = bytes;
      stored.texts.set(key, text);
      await save(stored);
    },

    async delete(pluginId: string, key: unknown): Promise<void> {
      assertKey(key);
      const stored = open(pluginId);
      stored.bytes -= sizeIn(stored, key);
      if (stored.texts.delete(key)) await save(stored);
    },

    /** Takes in what plugins kept on another computer, where they have nothing here. */
    async merge(packed: string): Promise<boolean> {
      let isNew = false;
      for (const name of await readdir(packed)) {
        const id = name.endsWith(".json") ? name.slice(0, -".json".length) : "";
        if (!isPluginId(id) || open(id).texts.size > 0) continue;
        const texts = readTexts(JSON.parse(await readFile(join(packed, name), "utf8")));
        if (texts.size === 0 || bytesOf(texts) > MOST_BYTES) continue;
        const stored = open(id);
        Object.assign(stored, { texts: new Map(texts), bytes: bytesOf(texts) });
        await save(stored);
        isNew = true;
      }
      return isNew;
    },

    /** What waits is written now. */
    flush(): void {
      for (const stored of opened.values()) if (stored.saving) write(stored);
    },
  };
}

function assertKey(key: unknown): asserts key is string {
  const isKey = typeof key === "string" && /^[A-Za-z0-9][A-Za-z0-9._-]{0,127}$/.test(key);
  if (!isKey || key === "prototype" || key === "constructor") throw new Error("插件存储 key 非法");
}

function asJson(value: unknown): string {
  try {
    const text = JSON.stringify(value) as string | undefined;
    if (text !== undefined) return text;
  } catch {
    // A circle, or a number without end.
  }
  throw new Error("插件存储值必须是可序列化 JSON");
}

function readTexts(record: unknown): ReadonlyMap<string, string> {
  if (!isRecord(record)) throw new Error("不是插件数据");
  return new Map(Object.entries(record).map(([key, value]) => [key, JSON.stringify(value)]));
}

const recordOf = (texts: ReadonlyMap<string, string>): string =>
  `{${[...texts].map(([key, text]) => `${JSON.stringify(key)}:${text}`).join(",")}}`;

/** Keys are plain letters, with two quotes, a colon and a comma around them. */
const sizeOf = (key: string, text: string): number => key.length + 4 + Buffer.byteLength(text);
const bytesOf = (texts: ReadonlyMap<string, string>): number =>
  [...texts].reduce((sum, [key, text]) => sum + sizeOf(key, text), 1);

function sizeIn({ texts }: Stored, key: string): number {
  const text = texts.get(key);
  return text === undefined ? 0 : sizeOf(key, text);
}
