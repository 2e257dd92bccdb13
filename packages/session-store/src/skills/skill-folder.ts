/** A Skill's folder as content: copied, and told apart from another one. */
import { createHash, type Hash } from "node:crypto";
import { createReadStream } from "node:fs";
import { mkdir, open, readdir, readFile, readlink, stat } from "node:fs/promises";
import { join } from "node:path";

/** What systems and tools leave in folders without anybody having changed the Skill. */
const IGNORED_NAMES = new Set([".DS_Store", "Thumbs.db", "desktop.ini", "__pycache__", "node_modules"]);

/** Copies files and folders, never links. The copies are on the disk when this returns. */
export async function copySkillFolder(source: string, target: string): Promise<void> {
  const copies = await Promise.allSettled(
    (await entriesOf(source)).map(async (entry) => {
      const [from, to] = [join(source, entry.name), join(target, entry.name)];
      if (entry.isFile()) return copyFlushed(from, to);
      if (!entry.isDirectory()) return;
      await mkdir(to, { mode: 0o700 });
      await copySkillFolder(from, to);
    }),
  );
  // Only now that nothing is written any more: whoever learns of a failure removes the folder.
  for (const copy of copies) if (copy.status === "rejected") throw copy.reason;
}

async function copyFlushed(from: string, to: string): Promise<void> {
  const isProgram = ((await stat(from)).mode & 0o100) !== 0;
  const file = await open(to, "wx", isProgram ? 0o700 : 0o600);
  try {
    await file.writeFile(await readFile(from));
    await file.sync();
  } finally {
    await file.close();
  }
}

/** SHA-256 over names and contents, the same on every system. */
export async function hashDirectoryContent(folder: string): Promise<string> {
  const hash = createHash("sha256");
  const files = await listFiles(folder, "");
  // By code units: the order of a language changes with the system's settings.
  files.sort((first, second) => (first.path < second.path ? -1 : 1));
  for (const { path, isLink } of files) {
    hash.update(path).update("\0");
    if (isLink) hash.update("link to ").update(await readlink(join(folder, path)));
    else await hashContent(join(folder, path), hash);
    hash.update("\0");
  }
  return hash.digest("hex");
}

/** Without carriage returns: the same text has other line ends where it was checked out on another system. */
async function hashContent(path: string, hash: Hash): Promise<void> {
  for await (const chunk of createReadStream(path) as AsyncIterable<Buffer>) {
    hash.update(chunk.includes(CARRIAGE_RETURN) ? chunk.filter((byte) => byte !== CARRIAGE_RETURN) : chunk);
  }
}

const CARRIAGE_RETURN = 13;

/** Shipped Skills have no links; one that is there was put there by the user, and counts. */
async function listFiles(root: string, parent: string): Promise<{ path: string; isLink: boolean }[]> {
  const found = await Promise.all(
    (await entriesOf(join(root, parent))).map((entry) => {
      const path = parent ? `${parent}/${entry.name}` : entry.name;
      if (entry.isDirectory()) return listFiles(root, path);
      return entry.isFile() || entry.isSymbolicLink() ? [{ path, isLink: entry.isSymbolicLink() }] : [];
    }),
  );
  return found.flat();
}

async function entriesOf(folder: string) {
  const entries = await readdir(folder, { withFileTypes: true });
  return entries.filter(({ name }) => !IGNORED_NAMES.has(name));
}
