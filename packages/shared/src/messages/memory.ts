import { request } from "./row";
import type {
  MemoryArchiveHit,
  MemoryBacklink,
  MemorySearchHit,
  MemorySummary,
  ResolvedMemoryNote,
  WorkspaceMemorySummary,
} from "./types/memory";
import type { TextFileContent, TextFileTree } from "./types/text-file";

/** What agents remember, about a workspace and about the user. */
export const memoryMessages = {
  "agent:get-workspace-memory-summary": request<[workspaceSlug: string], WorkspaceMemorySummary>().scoped(
    "getWorkspaceMemorySummary",
  ),
  "agent:read-workspace-profile": request<[workspaceSlug: string], TextFileContent>().scoped("readWorkspaceProfile"),
  "agent:write-workspace-profile":
    request<[workspaceSlug: string, content: string, basedOn?: string]>().scoped("writeWorkspaceProfile"),
  "agent:read-workspace-claude-md": request<unknown[]>(),
  "agent:write-workspace-claude-md": request<unknown[]>(),
  "agent:list-workspace-auto-memory-files": request<[workspaceSlug: string], TextFileTree>().scoped(
    "listWorkspaceAutoMemoryFiles",
  ),
  "agent:read-workspace-auto-memory-file": request<
    [workspaceSlug: string, relativePath: string],
    TextFileContent
  >().scoped("readWorkspaceAutoMemoryFile"),
  "agent:write-workspace-auto-memory-file":
    request<[workspaceSlug: string, relativePath: string, content: string, basedOn?: string]>().scoped(
      "writeWorkspaceAutoMemoryFile",
    ),
  "agent:list-workspace-memory-archive-files": request<[workspaceSlug: string], TextFileTree>().scoped(
    "listWorkspaceMemoryArchiveFiles",
  ),
  "agent:read-workspace-memory-archive-file": request<
    [workspaceSlug: string, relativePath: string],
    TextFileContent
  >().scoped("readWorkspaceMemoryArchiveFile"),
  "agent:write-workspace-memory-archive-file": request<
    [workspaceSlug: string, relativePath: string, content: string, basedOn?: string]
  >().scoped("writeWorkspaceMemoryArchiveFile"),
  "agent:search-memory-archive": request<
    [workspaceSlug: string, query: string, topK?: number],
    MemoryArchiveHit[]
  >().scoped("searchMemoryArchive"),
  "agent:resolve-memory-wikilink": request<[workspaceSlug: string, name: string], ResolvedMemoryNote | null>().as(
    "resolveMemoryWikilink",
  ),
  "agent:get-memory-backlinks": request<
    [workspaceSlug: string, currentAbsolutePath: string, currentLinkName: string],
    MemoryBacklink[]
  >().as("getMemoryBacklinks"),
  "agent:get-global-memory-summary": request<[], MemorySummary>().scoped("getGlobalMemorySummary"),
  "agent:list-global-memory-files": request<[], TextFileTree>().scoped("listGlobalMemoryFiles"),
  "agent:read-global-memory-file": request<[relativePath: string], TextFileContent>().scoped("readGlobalMemoryFile"),
  "agent:write-global-memory-file":
    request<[relativePath: string, content: string, basedOn?: string]>().scoped("writeGlobalMemoryFile"),
  "agent:delete-global-memory-file": request<[relativePath: string]>().scoped("deleteGlobalMemoryFile"),
  "agent:search-global-memory": request<[query: string, topK?: number], MemorySearchHit[]>().scoped(
    "searchGlobalMemory",
  ),
};
