/*
 * Presents what is kept of a workspace as a single tree of text files: a profile at the top and
 * two folders, each served by its own host calls. Listing puts the folder's name before each path,
 * and reading, writing and removing take it off again before they ask the host. That shown path is
 * what listing, searching and opening have in common. Further helpers turn a search hit into a
 * shown path, and a shown path into one on disk.
 */
import type {
  MemoryArchiveHit,
  TextFileTree,
  WorkspaceMemoryKind,
  WorkspaceMemorySummary,
} from "@riziro/shared/messages";
import { desktopAPI } from "../../lib/desktop-api";
import { hasAllWords } from "../../ui/option";
import type { TextFolder } from "../text-files";

const PROFILE = "工作区资料.md";
const INDEX = "MEMORY.md";

/** What agents keep of a workspace lies in several places; people see it as one folder with these in it. */
const folderOf: Record<WorkspaceMemoryKind, string> = { "auto-memory": "记忆", "memory-archive": "归档" };

/** As the path is shown. */
export const shownPathOf = (note: Pick<MemoryArchiveHit, "kind" | "relativePath">) =>
  `${folderOf[note.kind]}/${note.relativePath}`;

/** On disk; undefined for what lies in neither of the folders. */
export function absolutePathOf({ autoMemory }: WorkspaceMemorySummary, path: string): string | undefined {
  // The first step names the folder and the rest lies below it: "记忆/a/b.md" gives "记忆" and ["a",
  // "b.md"]. The profile's path has neither folder name in front, so it ends as undefined.
  const [folder, ...steps] = path.split("/");
  const directory =
    folder === folderOf["auto-memory"]
      ? autoMemory.directory
      : folder === folderOf["memory-archive"]
        ? autoMemory.memoryArchivePath
        : undefined;
  // Backslashes join the steps only where the directory has them and no slash: "C:\notes\" with
  // the steps a and b.md gives "C:\notes\a\b.md". A directory with both kinds, or with neither, is
  // continued with slashes.
  const separator = directory?.includes("\\") && !directory.includes("/") ? "\\" : "/";
  return directory && [directory.replace(/[\\/]+$/, ""), ...steps].join(separator);
}

/** The profile lies apart from the notes that the host searches. */
export async function findInProfile(slug: string, query: string): Promise<{ path: string; excerpt: string }[]> {
  // A profile without content counts as empty text.
  const { content = "" } = await desktopAPI.readWorkspaceProfile(slug);
  // A blank query finds nothing, whatever the profile says. The excerpt is the whole profile, not
  // the passage that matched.
  return query.trim() && hasAllWords(content, query) ? [{ path: PROFILE, excerpt: content }] : [];
}

export function createWorkspaceMemoryFolder(slug: string): TextFolder {
  // Keyed by the shown folder names, so that the first step of a path finds its calls directly.
  const places = {
    [folderOf["auto-memory"]]: {
      list: async () => ensureMemoryIndexEntry(await desktopAPI.listWorkspaceAutoMemoryFiles(slug)),
      read: (path: string) => desktopAPI.readWorkspaceAutoMemoryFile(slug, path),
      write: (path: string, text: string, basedOn?: string) =>
        desktopAPI.writeWorkspaceAutoMemoryFile(slug, path, text, basedOn),
    },
    [folderOf["memory-archive"]]: {
      list: () => desktopAPI.listWorkspaceMemoryArchiveFiles(slug),
      read: (path: string) => desktopAPI.readWorkspaceMemoryArchiveFile(slug, path),
      write: (path: string, text: string, basedOn?: string) =>
        desktopAPI.writeWorkspaceMemoryArchiveFile(slug, path, text, basedOn),
    },
  };
  // Expects a path that begins with one of the two folder names, as those from list and
  // shownPathOf do. The profile has no place here, which is why read and write answer for it
  // first.
  function at(path: string) {
    const [folder, ...steps] = path.split("/");
    const kind: WorkspaceMemoryKind = folder === folderOf["memory-archive"] ? "memory-archive" : "auto-memory";
    return { kind, place: places[folder!]!, path: steps.join("/") };
  }
  return {
    asks: [desktopAPI.listWorkspaceAutoMemoryFiles, desktopAPI.listWorkspaceMemoryArchiveFiles],
    async list() {
      const profile = await desktopAPI.readWorkspaceProfile(slug);
      // Both folders are asked at once, and if either call fails the whole listing fails.
      const folders = await Promise.all(
        Object.entries(places).map(async ([name, { list }]) => ({
          type: "directory" as const,
          name,
          relativePath: name,
          children: below(name, await list()),
        })),
      );
      // An archive without entries is left out, while the notes folder stays in any case.
      return [
        { type: "file", name: PROFILE, relativePath: PROFILE, size: profile.size, isText: profile.isText },
        ...folders.filter(({ name, children }) => name === folderOf["auto-memory"] || children.length > 0),
      ];
    },
    async read(given) {
      if (given === PROFILE) return desktopAPI.readWorkspaceProfile(slug);
      const { place, path } = at(given);
      return place.read(path);
    },
    async write(given, text, basedOn) {
      if (given === PROFILE) return desktopAPI.writeWorkspaceProfile(slug, text, basedOn);
      const { place, path } = at(given);
      return place.write(path, text, basedOn);
    },
    async remove(given) {
      const { kind, path } = at(given);
      await desktopAPI.deleteWorkspaceMemoryFile(slug, kind, path);
    },
    // Only the index at the top of the notes is kept from removal: "记忆/MEMORY.md" is refused,
    // "记忆/a/MEMORY.md" is not. Directories and the profile are refused as well.
    canRemove: ({ type, relativePath }) =>
      type === "file" && relativePath !== PROFILE && relativePath !== `${folderOf["auto-memory"]}/${INDEX}`,
  };
}

/** The index can always be opened: the host answers an empty one. */
function ensureMemoryIndexEntry(tree: TextFileTree): TextFileTree {
  // Compares paths as the host gives them, so this has to run before below puts the folder's name
  // in front. An index deeper down, such as "a/MEMORY.md", does not count.
  if (tree.some(({ relativePath }) => relativePath === INDEX)) return tree;
  return [{ type: "file", relativePath: INDEX, name: INDEX, size: 0, isText: true }, ...tree];
}

/**
 * The same folder name goes in front at each depth, because an entry's path already counts from
 * the top of its folder: "a/b.md" inside "a" becomes "记忆/a/b.md". The entries are copied, and the
 * tree that was given stays as it was.
 */
const below = (folder: string, tree: TextFileTree): TextFileTree =>
  tree.map((entry) => ({
    ...entry,
    relativePath: `${folder}/${entry.relativePath}`,
    ...(entry.type === "directory" && { children: below(folder, entry.children ?? []) }),
  }));
