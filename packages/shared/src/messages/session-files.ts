import { push, request } from "./row";
import type {
  CoreDirectoryEntry,
  CoreDirectoryState,
  CoreFileSystemOverview,
  CoreProjectPlan,
  DirectoryEntry,
  FileAccess,
  WorkspaceFileSearchResult,
} from "./types/file";

/** Files of sessions and workspaces, here and on a Core. */
export const sessionFileMessages = {
  "agent:get-session-path": request<[workspaceId: string, sessionId: string], string | null>()
    .servedByCore("session")
    .as("getAgentSessionPath"),
  "agent:get-session-storage-path": request<[workspaceId: string, sessionId: string], string | null>()
    .servedByCore("session")
    .as("getAgentSessionStoragePath"),
  "agent:list-directory": request<[dirPath: string, access?: FileAccess], DirectoryEntry[]>()
    .servedByCore("session")
    .as("listDirectory"),
  "agent:show-attached-in-folder": request<[filePath: string, access?: FileAccess], void>()
    .servedByCore("files-here", undefined, { byName: true })
    .as("showAttachedInFolder"),
  "agent:rename-attached-file": request<[filePath: string, newName: string, access?: FileAccess], void>()
    .servedByCore("session")
    .as("renameAttachedFile"),
  "agent:move-attached-file": request<[filePath: string, targetDir: string, access?: FileAccess], void>()
    .servedByCore("session")
    .as("moveAttachedFile"),
  "agent:delete-attached-file": request<[filePath: string, access?: FileAccess], void>()
    .servedByCore("session")
    .as("deleteAttachedFile"),
  "agent:move-attached-to-trash": request<[filePath: string, access?: FileAccess], void>()
    .servedByCore("session")
    .as("moveAttachedToTrash"),
  "agent:check-paths-type": request<[paths: string[]], { directories: string[]; files: string[] }>()
    .servedByCore("session")
    .as("checkPathsType"),
  "agent:search-workspace-files": request<
    [rootPath: string, query: string, limit: number | null, additionalPaths?: string[], sessionPaths?: string[]],
    WorkspaceFileSearchResult
  >()
    .servedByCore("session")
    .sending(
      (
        rootPath: string,
        query: string,
        limit: number | null = 20,
        additionalPaths?: string[],
        sessionPaths?: string[],
      ) => [rootPath, query, limit, additionalPaths, sessionPaths],
    )
    .as("searchWorkspaceFiles"),
  "agent:workspace-files-changed": push().servedByCore("session").as("onWorkspaceFilesChanged"),

  "agent:core-fs-overview": request<[], CoreFileSystemOverview>()
    .servedByCore("session")
    .as("getCoreFileSystemOverview"),
  "agent:core-fs-list": request<[dirPath: string, includeFiles: boolean], CoreDirectoryEntry[]>()
    .servedByCore("session")
    .sending((dirPath: string, includeFiles?: boolean) => [dirPath, includeFiles === true])
    .as("listCoreDirectories"),
  "agent:core-fs-probe": request<[dirPath: string], CoreDirectoryState>()
    .servedByCore("session")
    .as("probeCoreDirectory"),
  "agent:core-fs-plan": request<[input: { basePath: string; projectName: string }], CoreProjectPlan>()
    .servedByCore("session")
    .as("planCoreProject"),
  "agent:core-fs-create-dir": request<[input: { path: string }], void>()
    .servedByCore("session")
    .as("createCoreDirectory"),
};
