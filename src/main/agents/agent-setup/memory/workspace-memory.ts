/** A workspace's profile, notes and archive. They may have come with a project, so no link leads to them or out of them. */
import { existsSync } from "node:fs";
import { stat } from "node:fs/promises";
import { basename, join } from "node:path";
import type { PageMessages } from "@riziro/desktop";
import { assertUnchanged, resolveWithoutLinks } from "@riziro/storage/files";
import { assertWorkspaceThere, type WorkspaceStorage } from "@riziro/storage/workspaces";
import type { TextFileContent, TextFileTree } from "@riziro/shared/messages";
import type { MemoryFolders } from "./archive/searcher";
import { memoryPlacesOf } from "./places";
import { deleteTextEntry, listTextFiles, readTextFile, resolveTextPath, writeTextFile } from "./text-files";

/**
 * Listed before the other files, and in auto memory the one file whose absence reads as empty text
 * instead of an error.
 */
const INDEX = "MEMORY.md";

const emptyText = (relativePath: string): TextFileContent => ({ relativePath, isText: true, size: 0, content: "" });

/**
 * The check for links runs from the workspace's root at every call, so callers ask again for each
 * request rather than keep a path.
 */
function placeIn(storage: WorkspaceStorage, place: keyof ReturnType<typeof memoryPlacesOf>): string {
  return resolveWithoutLinks(storage.rootPath, memoryPlacesOf(storage)[place]);
}

/** Under its former name only as long as there is none under the present one. */
export async function readWorkspaceProfile(storage: WorkspaceStorage): Promise<TextFileContent> {
  const read = (path: string) => readTextFile(path, basename(path));
  const current = placeIn(storage, "workspaceProfile");
  // Only a missing file leads on to the next choice: a present profile that is empty still wins
  // over the former one, and a file that is too large throws. With neither there, the empty answer
  // bears the present name.
  return (
    (await read(current)) ?? (await read(placeIn(storage, "legacyWorkspaceProfile"))) ?? emptyText(basename(current))
  );
}

/**
 * Links that stay inside the folder are allowed here, as the text itself is wanted; deleting asks
 * for the entry and is stricter.
 */
const resolveMemoryFilePath = (folder: string, given: unknown) => resolveTextPath(folder, "auto memory 目录", given);

/**
 * Counts what the listing shows as text, so hidden entries, links and binary files are left out of
 * the number and the size.
 */
async function summarizeMemoryDirectory(directory: string) {
  const textsIn = (tree: TextFileTree): string[] =>
    tree.flatMap((entry) =>
      entry.type === "directory" ? textsIn(entry.children ?? []) : entry.isText ? entry.relativePath : [],
    );
  const texts = textsIn(await listTextFiles(directory, INDEX));
  // A file that vanishes after the listing yields an empty array, which `flat` drops. Two files of
  // 100 and 50 bytes, one of them gone by now, give a count of 1 and the size of the other.
  const files = (await Promise.all(texts.map((text) => stat(join(directory, text)).catch(() => [])))).flat();
  return {
    directory,
    indexExists: existsSync(join(directory, INDEX)),
    fileCount: files.length,
    totalSize: files.reduce((sum, { size }) => sum + size, 0),
    ...(files.length > 0 && { updatedAt: files.reduce((latest, { mtimeMs }) => Math.max(latest, mtimeMs), 0) }),
  };
}

/**
 * The memory's search indexes are kept for as long as these two paths stay equal, so a changed
 * path leads to a new index.
 */
export const memoryFoldersOf = (storage: WorkspaceStorage): MemoryFolders => ({
  "auto-memory": placeIn(storage, "autoMemoryDir"),
  "memory-archive": placeIn(storage, "memoryArchiveDir"),
});

/** `storageOf` throws for a workspace that nobody knows. */
export function registerWorkspaceMemoryHandlers(
  messages: PageMessages,
  storageOf: (slug: string) => WorkspaceStorage,
): void {
  messages.handle("agent:read-workspace-profile", (_, slug) => readWorkspaceProfile(storageOf(slug)));
  messages.handle("agent:write-workspace-profile", async (_, slug, content, basedOn) => {
    const storage = storageOf(slug);
    assertWorkspaceThere(storage);
    // The comparison is with what a reader would get, which may be the text under the former name.
    // The write below goes to the present name, and from then on the former file is no longer
    // read. Without `basedOn` there is no check.
    if (basedOn !== undefined) assertUnchanged((await readWorkspaceProfile(storage)).content, basedOn);
    const path = placeIn(storage, "workspaceProfile");
    await writeTextFile(path, content);
    console.info(`[Agent 工作区] 已更新 Riziro 工作区资料 (${basename(path)}): ${slug}`);
  });
  messages.handle("agent:get-workspace-memory-summary", async (_, slug) => {
    const storage = storageOf(slug);
    const summary = await summarizeMemoryDirectory(placeIn(storage, "autoMemoryDir"));
    return { autoMemory: { ...summary, memoryArchivePath: placeIn(storage, "memoryArchiveDir") } };
  });

  messages.handle("agent:delete-workspace-memory-file", async (_, slug, kind, given) => {
    // Any kind other than "memory-archive" means auto memory.
    const folder = placeIn(storageOf(slug), kind === "memory-archive" ? "memoryArchiveDir" : "autoMemoryDir");
    await deleteTextEntry(resolveTextPath(folder, "记忆目录", given, "entry"));
    console.info(`[Agent 工作区] 已删除记忆文件: ${slug}/${given}`);
  });

  // Both folders get the same three handlers; they differ in the place, the name in the log and
  // how a missing index is read.
  for (const [kind, place, name] of [
    ["auto-memory", "autoMemoryDir", "auto memory"],
    ["memory-archive", "memoryArchiveDir", "memory-archive"],
  ] as const) {
    const folderOf = (slug: string) => placeIn(storageOf(slug), place);
    messages.handle(`agent:list-workspace-${kind}-files`, (_, ...[slug]) => listTextFiles(folderOf(slug), INDEX));
    messages.handle(`agent:read-workspace-${kind}-file`, async (_, ...[slug, given]) => {
      const { path, relativePath } = resolveMemoryFilePath(folderOf(slug), given);
      const file = await readTextFile(path, relativePath);
      // `given` is compared as it was sent, so "./MEMORY.md" is an error when missing, while
      // "MEMORY.md" reads as empty.
      if (!file && !(kind === "auto-memory" && given === INDEX)) throw new Error(`文件不存在: ${given}`);
      return file ?? emptyText(INDEX);
    });
    messages.handle(`agent:write-workspace-${kind}-file`, async (_, ...[slug, given, content, basedOn]) => {
      assertWorkspaceThere(storageOf(slug));
      const { path, relativePath } = resolveMemoryFilePath(folderOf(slug), given);
      // A file that is missing or is not text has no content, so undefined is what `basedOn` is
      // held against.
      if (basedOn !== undefined) assertUnchanged((await readTextFile(path, relativePath))?.content, basedOn);
      await writeTextFile(path, content);
      console.info(`[Agent 工作区] 已更新 ${name} 文件: ${slug}/${given}`);
    });
  }
}
