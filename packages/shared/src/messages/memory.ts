import { request } from "./row";
import type {
  MemoryArchiveHit,
  MemoryBacklink,
  MemorySearchHit,
  MemorySummary,
  ResolvedMemoryNote,
  WorkspaceMemoryKind,
  WorkspaceMemorySummary,
} from "./types/memory";
import type { TextFileContent, TextFileTree } from "./types/text-file";

/** What agents remember, about a workspace and about the user. */
export const memoryMessages = {
  "agent:get-workspace-memory-summary": request<[workspaceSlug: string], WorkspaceMemorySummary>()
    .servedByCore("domain", "getWorkspaceMemorySummary")
    .as("getWorkspaceMemorySummary"),
  "agent:read-workspace-profile": request<[workspaceSlug: string], TextFileContent>()
    .servedByCore("domain", "getWorkspaceProfileContent")
    .as("readWorkspaceProfile"),
  "agent:write-workspace-profile": request<[workspaceSlug: string, content: string, basedOn?: string]>()
    .servedByCore("domain", "saveWorkspaceProfileContent")
    .as("writeWorkspaceProfile")
    .changing(
      "agent:get-workspace-memory-summary",
      "agent:list-workspace-auto-memory-files",
      "agent:list-workspace-memory-archive-files",
      "agent:get-memory-backlinks",
    ),
  "agent:list-workspace-auto-memory-files": request<[workspaceSlug: string], TextFileTree>()
    .servedByCore("domain", "listWorkspaceAutoMemoryFiles")
    .as("listWorkspaceAutoMemoryFiles"),
  "agent:read-workspace-auto-memory-file": request<[workspaceSlug: string, relativePath: string], TextFileContent>()
    .servedByCore("domain", "readWorkspaceAutoMemoryFile")
    .as("readWorkspaceAutoMemoryFile"),
  "agent:write-workspace-auto-memory-file": request<
    [workspaceSlug: string, relativePath: string, content: string, basedOn?: string]
  >()
    .servedByCore("domain", "writeWorkspaceAutoMemoryFile")
    .as("writeWorkspaceAutoMemoryFile")
    .changing(
      "agent:get-workspace-memory-summary",
      "agent:list-workspace-auto-memory-files",
      "agent:list-workspace-memory-archive-files",
      "agent:get-memory-backlinks",
    ),
  "agent:list-workspace-memory-archive-files": request<[workspaceSlug: string], TextFileTree>()
    .servedByCore("domain", "listWorkspaceMemoryArchiveFiles")
    .as("listWorkspaceMemoryArchiveFiles"),
  "agent:read-workspace-memory-archive-file": request<[workspaceSlug: string, relativePath: string], TextFileContent>()
    .servedByCore("domain", "readWorkspaceMemoryArchiveFile")
    .as("readWorkspaceMemoryArchiveFile"),
  "agent:write-workspace-memory-archive-file": request<
    [workspaceSlug: string, relativePath: string, content: string, basedOn?: string]
  >()
    .servedByCore("domain", "writeWorkspaceMemoryArchiveFile")
    .as("writeWorkspaceMemoryArchiveFile")
    .changing(
      "agent:get-workspace-memory-summary",
      "agent:list-workspace-auto-memory-files",
      "agent:list-workspace-memory-archive-files",
      "agent:get-memory-backlinks",
    ),
  "agent:delete-workspace-memory-file": request<
    [workspaceSlug: string, kind: WorkspaceMemoryKind, relativePath: string]
  >()
    .servedByCore("session")
    .as("deleteWorkspaceMemoryFile")
    .changing(
      "agent:get-workspace-memory-summary",
      "agent:list-workspace-auto-memory-files",
      "agent:list-workspace-memory-archive-files",
      "agent:get-memory-backlinks",
    ),
  "agent:search-memory-archive": request<[workspaceSlug: string, query: string, topK?: number], MemoryArchiveHit[]>()
    .servedByCore("domain", "searchWorkspaceMemoryArchive")
    .as("searchMemoryArchive"),
  "agent:resolve-memory-wikilink": request<[workspaceSlug: string, name: string], ResolvedMemoryNote | null>()
    .servedByCore("session")
    .as("resolveMemoryWikilink"),
  "agent:get-memory-backlinks": request<
    [workspaceSlug: string, currentAbsolutePath: string, currentLinkName: string],
    MemoryBacklink[]
  >()
    .servedByCore("session")
    .as("getMemoryBacklinks"),
  "agent:get-global-memory-summary": request<[], MemorySummary>()
    .servedByCore("domain", "getGlobalMemorySummary")
    .as("getGlobalMemorySummary"),
  "agent:list-global-memory-files": request<[], TextFileTree>()
    .servedByCore("domain", "listGlobalMemoryFiles")
    .as("listGlobalMemoryFiles"),
  "agent:read-global-memory-file": request<[relativePath: string], TextFileContent>()
    .servedByCore("domain", "readGlobalMemoryFile")
    .as("readGlobalMemoryFile"),
  "agent:write-global-memory-file": request<[relativePath: string, content: string, basedOn?: string]>()
    .servedByCore("domain", "writeGlobalMemoryFile")
    .as("writeGlobalMemoryFile")
    .changing("agent:get-global-memory-summary", "agent:list-global-memory-files"),
  "agent:delete-global-memory-file": request<[relativePath: string]>()
    .servedByCore("domain", "deleteGlobalMemoryFile")
    .as("deleteGlobalMemoryFile")
    .changing("agent:get-global-memory-summary", "agent:list-global-memory-files"),
  "agent:search-global-memory": request<[query: string, topK?: number], MemorySearchHit[]>()
    .servedByCore("domain", "searchGlobalMemory")
    .as("searchGlobalMemory"),
};
