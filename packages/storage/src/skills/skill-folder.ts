/** A Skill's folder as content that is copied. */
import { createReadStream } from "node:fs";
import { cp, mkdir, open, readdir, readFile, stat } from "node:fs/promises";
import { isAbsolute, join, relative, resolve, win32 } from "node:path";
import { assertSafePathSegment } from "@riziro/shared/paths";
import { sideBySide } from "../work";

/** What systems and tools leave in folders without anybody having changed the Skill. They make it again. */
const RUBBISH = new Set([".DS_Store", "Thumbs.db", "desktop.ini", "__pycache__"]);

export const isSkillContent = (name: string) => !RUBBISH.has(name);

interface SkillCopyOptions {
  /** Names that are left out at every level. */
  exclude?: readonly string[];
  /** For the next state of the same folder: a link still leads to the same place from there. */
  keepsLinks?: boolean;
}

/** Copies files and folders, and links only when asked to. Scripts stay executable. */
export async function copySkillDirectory(
  source: string,
  target: string,
  options: SkillCopyOptions = {},
): Promise<void> {
  if (!(await stat(source).catch(() => undefined))?.isDirectory()) throw new Error(`Skill 来源不是目录: ${source}`);
  // Some Skills bring thousands of files along, and a process may only have so many open. Whoever learns of a failure
  // removes the folder, so nothing may be written any more by then.
  await sideBySide(await copyFolders(source, target, options), OPEN_AT_ONCE, ([from, to]) => copyFile(from, to));
}

const OPEN_AT_ONCE = 32;
const LARGE_BYTES = 2 ** 20;

/** Answers the files that belong in them. */
async function copyFolders(source: string, target: string, options: SkillCopyOptions): Promise<CopiedFile[]> {
  await mkdir(target, { recursive: true, mode: 0o700 });
  const entries = (await readdir(source, { withFileTypes: true })).filter(
    ({ name }) => isSkillContent(name) && !options.exclude?.includes(name),
  );
  const files = entries.map(async (entry): Promise<CopiedFile[]> => {
    const [from, to] = [join(source, entry.name), join(target, entry.name)];
    if (entry.isDirectory()) return copyFolders(from, to, options);
    if (options.keepsLinks && entry.isSymbolicLink()) await cp(from, to, { verbatimSymlinks: true });
    return entry.isFile() ? [[from, to]] : [];
  });
  return (await Promise.all(files)).flat();
}

type CopiedFile = [from: string, to: string];

async function copyFile(from: string, to: string): Promise<void> {
  const { mode, size } = await stat(from);
  const isProgram = (mode & 0o100) !== 0;
  const file = await open(to, "wx", isProgram ? 0o700 : 0o600);
  try {
    await file.writeFile(size < LARGE_BYTES ? await readFile(from) : createReadStream(from));
  } finally {
    await file.close();
  }
}

/** Links in it, which no copy has. */
export async function linksIn(folder: string): Promise<string[]> {
  const entries = await readdir(folder, { withFileTypes: true, recursive: true });
  return entries
    .filter((entry) => entry.isSymbolicLink())
    .map((entry) => relative(folder, join(entry.parentPath, entry.name)));
}

/** The path of one plain name in a folder. */
export function resolveInsideDirectory(base: string, segment: string, label: string): string {
  assertSafePathSegment(segment, label);
  const folder = resolve(base);
  const way = relative(folder, resolve(folder, segment));
  if (/^\.\.($|[\\/])/.test(way) || isAbsolute(way) || win32.isAbsolute(way)) {
    throw new Error(`${label} 超出目标目录范围`);
  }
  return join(folder, segment);
}
