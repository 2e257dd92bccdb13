/** What is known of the user in every workspace: Markdown files that the person edits, and that agents read and add to. */
import { existsSync, lstatSync, realpathSync } from "node:fs";
import { mkdir, rm, rmdir, stat } from "node:fs/promises";
import { dirname, extname, isAbsolute, join, relative, resolve, sep } from "node:path";
import {
  assertUnchanged,
  atomicWriteFile,
  atomicWriteFileSync,
  ensureFolder,
  errorCode,
  FileLockTimeout,
  PathOutsideError,
  resolveInside,
  whileFileLocked,
} from "@riziro/storage/files";
import type {
  MemorySearchHit,
  MemorySummary,
  TextFileContent,
  TextFileLeaf,
  TextFileTree,
} from "@riziro/shared/messages";
import { comparableText } from "@riziro/shared/text-search";
import { createPlaceFinder, partsOf } from "../archive/segment-text";
import { listTextFiles, readTextFile } from "../text-files";
import { prepareEntry, type RememberedEntry } from "./remembered-entry";
import { STARTER_FILES } from "./starter-files";

export type GlobalMemory = ReturnType<typeof createGlobalMemory>;

const INDEX = "MEMORY.md";
const MAX_BYTES = 10 * 1024 * 1024;
const LOCK_TIMEOUT_MS = 3000;

export function createGlobalMemory(directory: string) {
  const lockPath = join(directory, ".lock");

  async function ensure(): Promise<void> {
    ensureFolder(directory);
    // From then on a starter file that the person has deleted stays deleted.
    const marker = join(directory, ".seeded");
    if (existsSync(marker)) return;
    for (const [name, text] of Object.entries({ ...STARTER_FILES, ".seeded": "" })) {
      // Whole or not at all: half a text, left by a sudden end, would keep the person's memory from being read.
      if (!existsSync(join(directory, name))) atomicWriteFileSync(join(directory, name), text);
    }
  }

  function pathOf(relativePath: unknown): string {
    if (typeof relativePath !== "string" || !relativePath.trim() || /\\|^\//.test(relativePath))
      throw new Error("全局记忆路径无效");
    const path = resolve(directory, relativePath);
    const way = relative(directory, path);
    if (!way || isAbsolute(way) || way.split(sep)[0] === ".." || extname(path).toLowerCase() !== ".md")
      throw new Error("只允许访问全局记忆目录内的 Markdown 文件");
    if (lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink()) throw new Error("不允许访问符号链接");
    try {
      return resolveInside(directory, path);
    } catch (error) {
      throw error instanceof PathOutsideError ? new Error("全局记忆路径越界", { cause: error }) : error;
    }
  }

  /** Undefined when there is none. What cannot be read as text is not written over either. */
  async function textAt(path: string, relativePath: string): Promise<string | undefined> {
    const file = await readTextFile(path, relativePath).catch((error: unknown) => {
      if (errorCode(error)) throw error;
      throw new Error("全局记忆文件无效或超过 10 MB", { cause: error });
    });
    if (file && !file.isText) throw new Error("全局记忆文件无效或超过 10 MB");
    return file?.content;
  }

  async function whileLocked<Result>(work: () => Promise<Result>): Promise<Result> {
    await ensure();
    try {
      return await whileFileLocked(lockPath, work, { timeoutMs: LOCK_TIMEOUT_MS });
    } catch (error) {
      if (!(error instanceof FileLockTimeout)) throw error;
      throw new Error(`获取画像写锁超时（${LOCK_TIMEOUT_MS}ms）: ${lockPath}`, { cause: error });
    }
  }

  async function list(): Promise<TextFileTree> {
    const onlyNotes = (tree: TextFileTree): TextFileTree =>
      tree.flatMap((entry): TextFileTree => {
        // No path of ours leads to such a name, so it cannot be opened.
        if (entry.name.includes("\\")) return [];
        if (entry.type === "directory") return [{ ...entry, children: onlyNotes(entry.children ?? []) }];
        return /\.md$/i.test(entry.name) ? [{ ...entry, isText: true }] : [];
      });
    await ensure();
    return onlyNotes(await listTextFiles(directory, ""));
  }

  const listFiles = async () => filesIn(await list());

  async function read(relativePath: string): Promise<TextFileContent & { content: string }> {
    await ensure();
    const content = await textAt(pathOf(relativePath), relativePath);
    if (content === undefined) throw new Error(`全局记忆文件不存在: ${relativePath}`);
    return { relativePath, content, isText: true, size: Buffer.byteLength(content) };
  }

  async function store(path: string, content: string, refusal: string): Promise<void> {
    if (Buffer.byteLength(content) > MAX_BYTES) throw new Error(refusal);
    await mkdir(dirname(path), { recursive: true, mode: 0o700 });
    await atomicWriteFile(path, content);
  }

  /** Finds one place in each file that has any of the words. The file with most of them comes first. */
  async function findWords(words: readonly string[]): Promise<MemorySearchHit[]> {
    const found: { hit: MemorySearchHit; count: number }[] = [];
    for (const { relativePath, size } of words.length > 0 ? await listFiles() : []) {
      if (size > MAX_BYTES) continue;
      // A file that cannot be read hides none of the others.
      const { content } = await read(relativePath).catch(() => ({ content: "" }));
      const [place, ...others] = words.map(createPlaceFinder(content)).filter((found) => found !== undefined);
      if (!place) continue;
      const startIndex = Math.max(0, place[0] - 300);
      const endIndex = Math.min(content.length, place[1] + 700);
      const excerpt = content.slice(startIndex, endIndex).toWellFormed();
      found.push({ hit: { relativePath, startIndex, endIndex, content: excerpt }, count: others.length });
    }
    return found.sort((one, other) => other.count - one.count).map(({ hit }) => hit);
  }

  /** Unless the conclusion stands there already. */
  async function add(relativePath: string, conclusion: string, lines: () => string): Promise<{ added: boolean }> {
    return whileLocked(async () => {
      const path = pathOf(relativePath);
      // The person may have deleted the whole topic.
      const text = (await textAt(path, relativePath)) ?? STARTER_FILES[relativePath] ?? "";
      if (hasConclusion(text, conclusion)) return { added: false };
      const lineEnd = text && !text.endsWith("\n") ? "\n" : "";
      await store(path, `${text}${lineEnd}\n${lines().trim()}\n`, "全局记忆内容超过 10 MB");
      return { added: true };
    });
  }

  return {
    list,
    read,

    async summary(): Promise<MemorySummary> {
      const files = await listFiles();
      const found = await Promise.all(files.map((file) => stat(join(directory, file.relativePath)).catch(() => [])));
      return {
        indexExists: files.some(({ relativePath }) => relativePath === INDEX),
        fileCount: files.length,
        totalSize: files.reduce((sum, { size }) => sum + size, 0),
        updatedAt: Math.max(0, ...found.flat().map(({ mtimeMs }) => mtimeMs)),
      };
    },

    write(relativePath: string, content: string, basedOn?: string): Promise<void> {
      const refusal = "全局记忆内容无效或超过 10 MB";
      return whileLocked(async () => {
        if (typeof content !== "string") throw new Error(refusal);
        const path = pathOf(relativePath);
        assertUnchanged(await textAt(path, relativePath), basedOn);
        await store(path, content, refusal);
      });
    },

    remove(relativePath: string): Promise<void> {
      return whileLocked(async () => {
        const path = pathOf(relativePath);
        if (!existsSync(path)) throw new Error(`全局记忆文件不存在: ${relativePath}`);
        await rm(path);
        // The page has no way to delete a folder, so an empty one goes with its last file.
        const root = realpathSync(directory);
        for (let folder = dirname(path); folder !== root; folder = dirname(folder)) {
          if (
            !(await rmdir(folder).then(
              () => true,
              () => false,
            ))
          )
            break;
        }
      });
    },

    async search(query: string, topK?: number): Promise<MemorySearchHit[]> {
      const wanted = typeof query === "string" ? query : "";
      const most = Math.min(Math.max(Math.floor(Number(topK)) || 10, 1), 20);
      const exact = await findWords([wanted]);
      return (exact.length > 0 ? exact : await findWords(partsOf(wanted).map(({ word }) => word))).slice(0, most);
    },

    /** One checked conclusion, in the file of its category. */
    async remember(given: RememberedEntry): Promise<{ path: string; added: boolean }> {
      const { relativePath, text, lines } = prepareEntry(given);
      return { path: relativePath, ...(await add(relativePath, text, lines)) };
    },

    /** Empty when there is none, or none that can be read. */
    indexText: async (): Promise<string> => (await read(INDEX).catch(() => ({ content: "" }))).content.trim(),
  };
}

/** Whole lines count: "不使用 Docker" says nothing of "使用 Docker". */
function hasConclusion(text: string, conclusion: string): boolean {
  const plain = (line: string) => comparableText(line.replace(/^\s*[-*]\s+(\[推断\])?/, "")).text;
  return text.split("\n").some((line) => plain(line) === plain(conclusion));
}

function filesIn(tree: TextFileTree): TextFileLeaf[] {
  return tree.flatMap((entry) => (entry.type === "directory" ? filesIn(entry.children ?? []) : entry));
}
