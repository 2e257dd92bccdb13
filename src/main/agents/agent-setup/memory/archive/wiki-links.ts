/** Notes name each other as [[name]] or [[name|label]]. */
import { basename, resolve } from "node:path";
import { readPlainFile } from "@riziro/storage/files";
import type { MemoryBacklink, MemoryNote, ResolvedMemoryNote } from "@riziro/shared/messages";
import { comparableText } from "@riziro/shared/text-search";
import { findMarkdownFiles } from "./markdown-files";
import type { MemoryFolders } from "./searcher";

const LARGEST_BYTES = 1024 * 1024;

interface ReadNote extends MemoryNote {
  text: string;
}

/**
 * Reads every note anew on each call. The order, by kind and then as found in the folder, decides
 * which of several equal matches wins.
 */
async function readNotes(folders: MemoryFolders): Promise<ReadNote[]> {
  const notes = await Promise.all(
    (Object.keys(folders) as (keyof MemoryFolders)[]).map(async (kind) =>
      Promise.all(
        (await findMarkdownFiles(folders[kind])).map(async ({ path, relativePath }) => {
          // A note whose reading fails stays in the list with empty text, so its file name can
          // still be matched.
          const text = await readPlainFile(path, LARGEST_BYTES).then(String, () => "");
          const stem = basename(relativePath).replace(/\.md$/i, "");
          const { name = stem, description } = readHead(text);
          return { name, stem, description, relativePath, absolutePath: path, kind, text };
        }),
      ),
    ),
  );
  return notes.flat();
}

function readHead(text: string): { name?: string; description?: string } {
  // The head counts only at the very start, after an optional byte order mark, and ends at the
  // first closing line of dashes.
  const head = /^\uFEFF?---[ \t]*\r?\n([^]*?)\r?\n---[ \t]*(\r?\n|$)/.exec(text)?.[1] ?? "";
  // Whichever of the keys stands first in the head wins. An empty value becomes undefined, which
  // lets the caller fall back to the file name.
  const valueOf = (keys: string) =>
    new RegExp(`^(?:${keys}):(.*)$`, "m")
      .exec(head)?.[1]
      ?.trim()
      .replace(/^(["'])(.*)\1$/, "$2") || undefined;
  return { name: valueOf("name|title"), description: valueOf("description") };
}

const plain = (name: unknown) => (typeof name === "string" ? comparableText(name).text : "");

export async function resolveWikilink(folders: MemoryFolders, given: unknown): Promise<ResolvedMemoryNote | null> {
  const wanted = plain(given);
  // Every text includes the empty string, so without this the last way below would match any note.
  if (!wanted) return null;
  const notes = await readNotes(folders);
  // Strictest first, each tried on all notes: a file name that fits exactly beats an earlier note
  // that merely contains the words.
  const ways: [ResolvedMemoryNote["match"], (note: ReadNote) => boolean][] = [
    ["name", ({ name }) => plain(name) === wanted],
    ["filename", ({ stem }) => plain(stem) === wanted],
    [
      "contains",
      ({ name, stem, description }) => [name, stem, description].some((text) => plain(text).includes(wanted)),
    ],
  ];
  for (const [match, isMeant] of ways) {
    const found = notes.find(isMeant);
    if (found) {
      const { text: _, ...note } = found;
      return { ...note, match };
    }
  }
  return null;
}

export async function findBacklinks(
  folders: MemoryFolders,
  current: unknown,
  given: unknown,
): Promise<MemoryBacklink[]> {
  const wanted = plain(given);
  if (!wanted || typeof current !== "string") return [];
  // The label is ignored: [[Plan|see here]] counts as a link to "Plan".
  const linksToIt = ({ text }: ReadNote) =>
    [...text.matchAll(/\[\[([^[\]|]+)(?:\|[^[\]]*)?\]\]/g)].some(([, name]) => plain(name) === wanted);
  return (await readNotes(folders))
    .filter((note) => note.absolutePath !== resolve(current) && linksToIt(note))
    .map(({ relativePath, kind, name, absolutePath }) => ({ relativePath, kind, name, absolutePath }));
}
