/** A package that is being written: files and documents go in, and what cannot is noted and left out. */
import { lstatSync, statSync } from "node:fs";
import { stat } from "node:fs/promises";
import { basename, dirname, join } from "node:path";
import {
  createPortableNames,
  createZipWriter,
  openArchiveFile,
  type ArchivedFile,
  type PackingThreads,
} from "@riziro/storage/archives";
import { type FolderEntry, onDisk, readFolderSync, realpath, realpathSync } from "@riziro/storage/files";
import { createPace } from "@riziro/storage/work";
import { messageOf } from "@riziro/shared";
import { AGENT_RUNTIME_IDS, agentRuntimeLabel } from "@riziro/shared/sessions";
import { innerGoal } from "../links";
import type { ExportProgress } from "./progress";

export interface Source {
  /** A file, or a folder with all that it holds. */
  path: string;
  name: string;
  /** Where the person may keep it when they have put a link in its place. Any other link stays out. */
  mayLieAt?(goal: string): boolean;
  /** Logs that only grow: what stands in them now is whole. */
  holdsLogs?: boolean;
  /** What stays out. In the folder itself `isTop` is true, and false below. */
  leavesOut?(name: string, isTop: boolean, path: string): boolean;
  /** What the person is told when something of it went in. */
  section?: string;
}

/** Of the files of a Skill, by its name, those that may hold keys. */
export type StaysHere = (skill: string, name: string) => boolean;

export type PackageFile = Awaited<ReturnType<typeof openPackageFile>>;

/** What an archive cannot tell: names that do not fit every system, empty folders, links, and which files can be run. */
export const FILE_NOTES = "file-notes.json";
const MOST_WARNINGS = 200;
const RUBBISH = new Set([".DS_Store", "Thumbs.db", "desktop.ini"]);

interface PackageFileOptions {
  outputPath: string;
  passphrase: string | undefined;
  /** On a shared drive, whoever shall get it has to be able to open it. Nobody else opens a backup. */
  isForOthers?: boolean;
  signal: AbortSignal;
  progress: ExportProgress;
  threads?: PackingThreads | undefined;
}

export async function openPackageFile(options: PackageFileOptions) {
  const { outputPath, passphrase, isForOthers, signal, progress, threads } = options;
  const file = await openArchiveFile(outputPath, passphrase, isForOthers ? 0o644 : 0o600);
  const writer = createZipWriter(file, { signal, onBytes: progress.onBytes, threads });
  const ownFolder = await realpath(dirname(outputPath));
  const warnings = new Set<string>();
  const sections = new Set<string>();
  const portableNameOf = createPortableNames();
  const originalNames: Record<string, string> = {};
  const emptyFolders: string[] = [];
  const missing = new Set<string>();
  const links: Record<string, string> = {};
  let leftLinks = 0;

  function warn(text: string): void {
    if (warnings.size < MOST_WARNINGS) warnings.add(text);
  }

  /** The package, what it is written into, and the one that it replaces. */
  async function isItself(folder: string, name: string): Promise<boolean> {
    return name.startsWith(basename(outputPath)) && (await realpath(folder)) === ownFolder;
  }

  async function noteLink(path: string, name: string): Promise<void> {
    const goal = await innerGoal(path, name).catch(() => undefined);
    if (goal === undefined) leftLinks++;
    else links[name] = goal;
  }
  function packed(path: string, name: string, { holdsLogs, section }: Source): ArchivedFile {
    const portable = portableNameOf(name);
    if (portable !== name) originalNames[portable] = name;
    if (section) sections.add(section);
    return { path, name: portable, isLog: holdsLogs === true && name.endsWith(".jsonl") };
  }

  function entriesIn(folder: string): FolderEntry[] {
    try {
      return readFolderSync(folder);
    } catch (error) {
      warn(`已跳过无法读取的目录: ${folder} (${messageOf(error)})`);
      return [];
    }
  }
  async function* filesOf(source: Source): AsyncGenerator<ArchivedFile> {
    if (leadsAway(source)) return warn(`链接没有备份，它指向的内容不在这里: ${source.path}`);
    const found = await stat(onDisk(source.path)).catch(() => undefined);
    if (found?.isFile()) yield packed(source.path, source.name, source);
    else if (found?.isDirectory()) yield* filesIn(source.path, source.name, source, true);
  }
  async function* filesIn(
    folder: string,
    prefix: string,
    source: Source,
    isTop: boolean,
  ): AsyncGenerator<ArchivedFile> {
    signal.throwIfAborted();
    const entries = entriesIn(folder);
    // Git takes a repository for none without some of its folders.
    if (entries.length === 0) emptyFolders.push(prefix);
    for (const entry of entries) {
      const { name } = entry;
      const path = join(folder, name);
      if (
        RUBBISH.has(name) ||
        name.endsWith(".tmp") ||
        source.leavesOut?.(name, isTop, path) ||
        (await isItself(folder, name))
      )
        continue;
      if (entry.isDirectory()) yield* filesIn(path, `${prefix}/${name}`, source, false);
      else if (entry.isFile()) yield packed(path, `${prefix}/${name}`, source);
      else if (entry.isSymbolicLink()) await noteLink(path, `${prefix}/${name}`);
    }
  }

  return {
    warn,
    sections,
    entryCount: () => writer.entryCount,
    /** False for what could not be read. */
    holds: (name: string) => !missing.has(name),

    async add(sources: Iterable<Source>): Promise<void> {
      async function* files() {
        for (const source of sources) yield* filesOf(source);
      }
      await writer.addFiles(files(), ({ path, name }, { message }) => {
        missing.add(name);
        warn(skippedText(name, path, message));
      });
    },
    addBytes: writer.addBytes,
    addJson: (value: unknown, name: string) => writer.addBytes(JSON.stringify(value, null, 2), name),

    /** The manifest stands last: without it nothing is a package. */
    async finish(manifest: object): Promise<{ bytes: number; entries: number; warnings: string[] }> {
      if (leftLinks > 0) warn(`有 ${leftLinks} 个链接没有备份：它们指向的内容不在这里`);
      const { programs } = writer;
      await writer.addBytes(JSON.stringify({ originalNames, programs, emptyFolders, links }), FILE_NOTES);
      await writer.addBytes(JSON.stringify(manifest, null, 2), "manifest.json");
      const bytes = await writer.end();
      await file.finish();
      return { bytes, entries: writer.entryCount, warnings: [...warnings] };
    },
    drop: () => file.drop(),
  };
}

function leadsAway({ path, mayLieAt }: Source): boolean {
  try {
    if (!lstatSync(onDisk(path)).isSymbolicLink()) return false;
  } catch {
    return false; // nothing lies there, or nobody may look
  }
  try {
    return !mayLieAt?.(realpathSync(path));
  } catch {
    return true; // it leads nowhere
  }
}

/** How much there is to pack. What cannot be read counts as nothing. */
export async function measure(sources: readonly Source[], signal: AbortSignal): Promise<number> {
  const pace = createPace();
  let bytes = 0;
  async function add(path: string, source: Source, isTop: boolean): Promise<void> {
    await pace();
    signal.throwIfAborted();
    const found = (isTop ? statSync : lstatSync)(onDisk(path), { throwIfNoEntry: false });
    if (found?.isFile()) bytes += found.size;
    if (!found?.isDirectory()) return;
    for (const { name } of readFolderSync(path)) {
      const inside = join(path, name);
      if (!source.leavesOut?.(name, isTop, inside)) await add(inside, source, false).catch(passOver);
    }
  }
  const passOver = () => signal.throwIfAborted();
  for (const source of sources) if (!leadsAway(source)) await add(source.path, source, true).catch(passOver);
  return bytes;
}

/** What a file is to the person, by its name in the package. */
const KINDS: readonly [RegExp, string][] = [
  [/^sessions\/chat\//, "Chat 对话"],
  ...AGENT_RUNTIME_IDS.map((id): [RegExp, string] => [
    new RegExp(`^runtime/${id}/`),
    `${agentRuntimeLabel(id)} 原生会话`,
  ]),
  [/^(personal|sessions)\/blobs\//, "会话原文"],
];

function skippedText(name: string, path: string, message: string): string {
  if (name.endsWith("config/agent-presets.json")) return `已跳过工作区预设: ${message}`;
  const kind = KINDS.find(([names]) => names.test(name))?.[1];
  return `已跳过${kind ?? "无法读取的备份项目"}: ${kind === "会话原文" ? basename(name) : path} (${message})`;
}
