/**
 * What agents remember: of a workspace in its own folders, and of the user in one that all workspaces share. It is
 * Markdown, in which agents and people both write. So a page's write names the text that it has changed, and is refused
 * over another one.
 */
import { existsSync } from "node:fs";
import { mkdir } from "node:fs/promises";
import { isDeepStrictEqual } from "node:util";
import type { AgentTool } from "@riziro/agent-core/contract";
import type { PageMessages } from "@riziro/desktop";
import { assertWorkspaceThere, type WorkspaceStorage } from "@riziro/storage/workspaces";
import { createMemoryArchiveSearcher, type MemoryArchiveSearcher, type MemoryFolders } from "./archive/searcher";
import { findBacklinks, resolveWikilink } from "./archive/wiki-links";
import { takeInEarlierNotes } from "./earlier-notes";
import { createGlobalMemory } from "./global";
import { createArchiveTool, createGlobalMemoryTools } from "./tools";
import { memoryFoldersOf, registerWorkspaceMemoryHandlers } from "./workspace-memory";

export { readWorkspaceProfile } from "./workspace-memory";

interface MemoryPorts {
  globalMemoryDirectory: string;
  /** Throws for a workspace that nobody knows. */
  storageOf(slug: string): WorkspaceStorage;
  /** An agent has. Of what a page does there the others hear anyway. */
  globalMemoryChanged(): void;
}

/** An index takes as much memory as the notes it covers. */
const KEPT_INDEXES = 4;

export function createMemory({ globalMemoryDirectory, ...ports }: MemoryPorts) {
  const global = createGlobalMemory(globalMemoryDirectory);
  function storageOf(slug: string): WorkspaceStorage {
    const storage = ports.storageOf(slug);
    takeInEarlierNotes(storage);
    return storage;
  }
  const foldersOf = (slug: string) => memoryFoldersOf(storageOf(slug));

  /** The latest used last. */
  const searchers = new Map<string, { folders: MemoryFolders; searcher: MemoryArchiveSearcher }>();

  function searcherOf(slug: string): MemoryArchiveSearcher {
    const folders = foldersOf(slug);
    const known = searchers.get(slug);
    const current = known && isDeepStrictEqual(known.folders, folders) ? known : undefined;
    if (!current) void known?.searcher.close();
    const entry = current ?? { folders, searcher: createMemoryArchiveSearcher(folders) };
    searchers.delete(slug);
    searchers.set(slug, entry);
    const [oldest] = searchers.keys();
    if (searchers.size > KEPT_INDEXES) {
      void searchers.get(oldest!)!.searcher.close();
      searchers.delete(oldest!);
    }
    return entry.searcher;
  }

  const searchWorkspace = async (slug: string, query: string, topK?: number) => searcherOf(slug).search(query, topK);

  return {
    indexOfGlobalMemory: global.indexText,
    globalTools: (): AgentTool[] => createGlobalMemoryTools(global, ports.globalMemoryChanged),
    async workspaceTools(workspaceSlug: string): Promise<AgentTool[]> {
      assertWorkspaceThere(storageOf(workspaceSlug));
      // Agents are told to write there, and no tool of theirs makes folders on the way.
      const folder = foldersOf(workspaceSlug)["auto-memory"];
      if (!existsSync(folder)) await mkdir(folder, { recursive: true, mode: 0o700 }).catch(() => {});
      const search = (query: string, topK?: number) => searchWorkspace(workspaceSlug, query, topK);
      return [createArchiveTool({ workspaceSlug, search })];
    },

    registerHandlers(messages: PageMessages): void {
      registerWorkspaceMemoryHandlers(messages, storageOf);
      messages.handle("agent:search-memory-archive", (_, slug, query, topK) =>
        searchWorkspace(slug, String(query), topK),
      );
      messages.handle("agent:resolve-memory-wikilink", (_, slug, name) => resolveWikilink(foldersOf(slug), name));
      messages.handle("agent:get-memory-backlinks", (_, slug, path, name) =>
        findBacklinks(foldersOf(slug), path, name),
      );

      messages.handle("agent:get-global-memory-summary", () => global.summary());
      messages.handle("agent:list-global-memory-files", () => global.list());
      messages.handle("agent:read-global-memory-file", (_, path) => global.read(path));
      messages.handle("agent:write-global-memory-file", (_, path, content, basedOn) =>
        global.write(path, content, basedOn),
      );
      messages.handle("agent:delete-global-memory-file", (_, path) => global.remove(path));
      messages.handle("agent:search-global-memory", (_, query, topK) => global.search(query, topK));
    },
  };
}
