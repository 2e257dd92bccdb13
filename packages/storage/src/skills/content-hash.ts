/** Tells the contents of folders apart. */
import { createHash, type Hash } from "node:crypto";
import { createReadStream, readFileSync, statSync } from "node:fs";
import { readdir, readFile, readlink } from "node:fs/promises";
import { join, sep } from "node:path";
import { isRecord } from "@riziro/shared";
import { withoutMark } from "@riziro/shared/text-encoding";
import { createPace } from "../work";
import { lookInto, type FolderLook } from "./folder-look";
import { EMPTY_CARD } from "./patch-manifest";
import { isSkillContent } from "./skill-folder";

/** What we write into a Skill's folder for ourselves. */
export const SOURCE_MARK_FILE = ".source.json";
export const GLOBAL_RECORD_FILE = ".global-skill.json";
export const FORMER_GLOBAL_RECORD_FILE = "global-skill.json";
/** No copy in a workspace has these. */
export const GLOBAL_BOOKKEEPING: readonly string[] = [GLOBAL_RECORD_FILE, FORMER_GLOBAL_RECORD_FILE];

/** A clone's history is kept with the Skill, and changes without it. */
const isHashed = (name: string) =>
  isSkillContent(name) && name !== ".git" && name !== SOURCE_MARK_FILE && !GLOBAL_BOOKKEEPING.includes(name);

interface FoundFile {
  /** With "/" between its steps. */
  path: string;
  isLink: boolean;
}

/** By code units: the order of a language changes with the system's settings. */
async function filesIn(root: string, isWanted: (name: string) => boolean): Promise<FoundFile[]> {
  async function below(parent: string): Promise<FoundFile[]> {
    const entries = await readdir(join(root, parent), { withFileTypes: true });
    const found = entries.map((entry) => {
      const path = parent ? `${parent}/${entry.name}` : entry.name;
      if (!isWanted(entry.name)) return [];
      if (entry.isDirectory()) return below(path);
      return entry.isFile() || entry.isSymbolicLink() ? [{ path, isLink: entry.isSymbolicLink() }] : [];
    });
    return (await Promise.all(found)).flat();
  }
  return (await below("")).sort((first, second) => (first.path < second.path ? -1 : 1));
}

/** What is left in a folder by installing what its scripts need. */
const INSTALLED = new Set(["node_modules", "package.json", "package-lock.json", ".venv", "venv"]);

const isShipped = (name: string) => isSkillContent(name) && !INSTALLED.has(name) && !GLOBAL_BOOKKEEPING.includes(name);

/** The files that count for `hashDirectoryContent`. */
export const listDirectoryContent = async (folder: string): Promise<string[]> =>
  (await filesIn(folder, isShipped)).map(({ path }) => path);

/**
 * Of a Skill that ships with the program, the same on every system. Links were put there by the user, and count. `only`
 * leaves out all other files.
 */
export async function hashDirectoryContent(folder: string, only?: readonly string[]): Promise<string> {
  const files = await filesIn(folder, isShipped);
  return hashFiles(folder, only ? files.filter(({ path }) => only.includes(path)) : files);
}

/** Whether the folder holds what was recorded. Versions before 0.1.0 took its files in the order of the language. */
export async function hasRecordedContent(folder: string, recorded: string): Promise<boolean> {
  const files = await filesIn(folder, isShipped);
  if ((await hashFiles(folder, files)) === recorded) return true;
  return (
    recorded ===
    (await hashFiles(
      folder,
      files.toSorted((first, second) => first.path.localeCompare(second.path)),
    ))
  );
}

async function hashFiles(folder: string, files: readonly FoundFile[]): Promise<string> {
  const hash = createHash("sha256");
  const pace = createPace();
  for (const { path, isLink } of files) {
    await pace();
    hash.update(path).update("\0");
    if (isLink) hash.update("link to ").update(await readlink(join(folder, path)));
    else await hashText(join(folder, path), hash);
    hash.update("\0");
  }
  return hash.digest("hex");
}

/** Without carriage returns: the same text has other line ends where it was checked out on another system. */
async function hashText(path: string, hash: Hash): Promise<void> {
  for await (const chunk of contentOf(path)) {
    hash.update(chunk.includes(CARRIAGE_RETURN) ? chunk.filter((byte) => byte !== CARRIAGE_RETURN) : chunk);
  }
}

const CARRIAGE_RETURN = 13;

const SMALL_BYTES = 2 ** 17;

/** Small files at once: each way to a thread and back takes ten times as long, and on a busy machine a hundred times. */
const contentOf = (path: string): Iterable<Buffer> | AsyncIterable<Buffer> =>
  statSync(path).size < SMALL_BYTES ? [readFileSync(path)] : createReadStream(path);

/** Undefined leaves the file out. */
type Transform = (path: string, bytes: Buffer) => Uint8Array | undefined;

/** Of a whole Skill. A clone could bring one along whose copies fill the disk. */
const MOST_BYTES = 4 * 1024 ** 3;

/** The hash of each file that a copy of the Skill would have. `transform` may replace a file's bytes. */
async function hashSkillFiles(folder: string, transform?: Transform): Promise<Map<string, string>> {
  const hashes = new Map<string, string>();
  const pace = createPace();
  let bytes = 0;
  for (const { path, isLink } of await filesIn(folder, isHashed)) {
    if (isLink) continue;
    await pace();
    const file = join(folder, path);
    const { mode, size } = statSync(file);
    if ((bytes += size) > MOST_BYTES) throw new Error(`Skill 过大: ${folder}`);
    const isProgram = (mode & 0o100) !== 0;
    const content = createHash("sha256");
    if (transform) {
      const counted = transform(path, await readFile(file));
      if (!counted) continue;
      content.update(counted);
    } else for await (const chunk of contentOf(file)) content.update(chunk);
    hashes.set(path, `${isProgram ? "program " : ""}${content.digest("hex")}`);
  }
  return hashes;
}

/**
 * SHA-256 over all of them. Each file counts by its own hash, so that no content can pass for another division into
 * files. What is unreadable equals nothing readable.
 */
export async function hashSkillDirectory(folder: string, transform?: Transform): Promise<string> {
  return (await hashIfReadable(folder, transform)) ?? createHash("sha256").update("unreadable").digest("hex");
}

async function hashIfReadable(folder: string, transform?: Transform): Promise<string | undefined> {
  try {
    const hash = createHash("sha256");
    for (const [path, content] of await hashSkillFiles(folder, transform)) hash.update(`${path}\0${content}\0`);
    return hash.digest("hex");
  } catch {
    return undefined;
  }
}

/** Whether two folders hold the same Skill. One that cannot be read is like no other. */
export async function holdSameSkill(folder: string, other: string): Promise<boolean> {
  const [one, two] = await Promise.all([folder, other].map((each) => hashIfReadable(each, withoutEmptyCard)));
  return one !== undefined && one === two;
}

/** A promoted Skill is given one to fill in. */
const withoutEmptyCard: Transform = (path, bytes) =>
  path === "SKILL.json" && bytes.toString() === EMPTY_CARD ? undefined : bytes;

/** A hash that is the same for two folders that differ only in their version numbers. */
export const fingerprintSkillContent = (folder: string): Promise<string> => hashSkillDirectory(folder, withoutVersion);

function withoutVersion(path: string, bytes: Buffer): Uint8Array {
  if (path === "SKILL.md") {
    const [block = ""] = /^---[ \t]*\r?\n[\s\S]*?\r?\n(?:---|\.\.\.)/.exec(bytes.toString()) ?? [];
    const rest = bytes.toString().slice(block.length);
    return Buffer.from(block.replace(/^version[ \t]*:.*(\r?\n|$)/m, "") + rest);
  }
  if (path !== "SKILL.json") return bytes;
  try {
    const card: unknown = JSON.parse(withoutMark(bytes.toString()));
    if (!isRecord(card)) return bytes;
    const { version: _, ...others } = card;
    return Buffer.from(JSON.stringify(others));
  } catch {
    return bytes;
  }
}

/**
 * `hashSkillDirectory` for who asks in every turn: a folder is read again only when something in it has changed.
 * Undefined while anything in it cannot be read: what it holds is not known then, and it cannot be copied. Who has just
 * looked into the folder hands over what was there.
 */
export function createSkillHashes() {
  const known = new Map<string, { stamp: string; hash: Promise<string | undefined> }>();
  return async (folder: string, look?: FolderLook): Promise<string | undefined> => {
    const stamp = await folderStamp(folder, look);
    const found = known.get(folder);
    if (stamp !== undefined && found?.stamp === stamp) return found.hash;
    const hash = hashIfReadable(folder);
    if (stamp !== undefined) known.set(folder, { stamp, hash });
    return hash;
  };
}

/**
 * At once for all small folders: a thousand looks that each wait for a thread take ten times as long.
 * Undefined when something in the folder cannot be read, or has changed only just now.
 */
async function folderStamp(root: string, look?: FolderLook): Promise<string | undefined> {
  const stamps: string[] = [];
  const waiting = [{ folder: root, look }];
  const pace = createPace();
  for (let next = waiting.pop(); next !== undefined; next = waiting.pop()) {
    await pace();
    const { folder } = next;
    try {
      const found = next.look ?? lookInto(folder);
      if (found.isFresh) return undefined;
      for (const { name, stamp, changedAt } of found.files) {
        if (isHashed(name)) stamps.push(`${folder}${sep}${name}@${stamp}-${changedAt}`);
      }
      for (const name of found.folders) {
        if (isHashed(name)) waiting.push({ folder: join(folder, name), look: undefined });
      }
    } catch {
      return undefined;
    }
  }
  return stamps.join("|");
}
