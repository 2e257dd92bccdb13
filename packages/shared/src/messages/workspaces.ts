import { push, request } from "./row";
import type { FolderUploadRequest, UploadedFolder } from "./types/file";
import type {
  AgentWorkspace,
  DailyTokenUsage,
  ProjectClaim,
  ProjectStatus,
  ProjectWorkspaceResult,
  SavedFile,
  SessionFileDrop,
  WorkspaceFileDrop,
  WorkspaceUpdate,
  WorktreeRepo,
} from "./types/workspace";

/** Workspaces and the files, folders and repositories attached to them. */
export const workspaceMessages = {
  "agent:list-workspaces": request<[], AgentWorkspace[]>().servedByCore("session").as("listAgentWorkspaces"),
  "agent:create-workspace": request<[name: string], AgentWorkspace>()
    .servedByCore("session")
    .as("createAgentWorkspace"),
  "agent:select-project-folder": request<[], string | null>().as("selectProjectFolder"),
  "agent:create-project-workspace": request<[input: { rootPath: string; name?: string }], ProjectWorkspaceResult>()
    .servedByCore("session")
    .as("createProjectWorkspace"),
  "agent:open-project-workspace": request<[input: { rootPath: string; name?: string }], ProjectWorkspaceResult>()
    .servedByCore("session")
    .as("openProjectWorkspace"),
  "agent:remove-project-workspace": request<[id: string], void>().servedByCore("session").as("removeProjectWorkspace"),
  "agent:relocate-project-workspace": request<[input: { id: string; rootPath: string }], ProjectWorkspaceResult>()
    .servedByCore("session")
    .as("relocateProjectWorkspace"),
  "agent:get-project-status": request<[id: string], ProjectStatus>().servedByCore("session").as("getProjectStatus"),
  "agent:set-project-approval": request<[id: string, claim: ProjectClaim, approved: boolean], void>()
    .servedByCore("session")
    .as("setProjectApproval"),
  "agent:update-workspace": request<[id: string, updates: WorkspaceUpdate], AgentWorkspace>()
    .servedByCore("session")
    .as("updateAgentWorkspace"),
  "agent:delete-workspace": request<[id: string], void>().servedByCore("workspace-deletion").as("deleteAgentWorkspace"),
  "agent:reorder-workspaces": request<[orderedIds: string[]], AgentWorkspace[]>()
    .servedByCore("session")
    .as("reorderAgentWorkspaces"),
  "agent:get-workspace-heatmap-daily": request<[workspaceId: string], DailyTokenUsage[]>()
    .servedByCore("session")
    .as("getWorkspaceHeatmapDaily"),
  "agent-workspaces:changed": push().servedByCore("session").as("onAgentWorkspacesChanged"),

  "agent:save-files-to-session": request<[input: SessionFileDrop], SavedFile[]>()
    .servedByCore("session")
    .as("saveFilesToAgentSession"),
  "agent:save-files-to-workspace": request<[input: WorkspaceFileDrop], SavedFile[]>()
    .servedByCore("session")
    .as("saveFilesToWorkspaceFiles"),
  "agent:get-workspace-files-path": request<[workspaceSlug: string], string>()
    .servedByCore("session")
    .as("getWorkspaceFilesPath"),
  "agent:open-folder-dialog": request<
    [options?: { title: string; startIn: string }],
    { path: string; name: string } | null
  >().as("openFolderDialog"),
  "agent:select-and-upload-folder": request<[request: FolderUploadRequest], UploadedFolder | null>().as(
    "selectAndUploadFolder",
  ),
  "agent:attach-directory": request<[input: { sessionId: string; directoryPath: string }], string[]>()
    .servedByCore("session")
    .as("attachDirectory"),
  "agent:detach-directory": request<[input: { sessionId: string; directoryPath: string }], string[]>()
    .servedByCore("session")
    .as("detachDirectory"),
  "agent:attach-file": request<[input: { sessionId: string; filePath: string }], string[]>()
    .servedByCore("session")
    .as("attachFile"),
  "agent:detach-file": request<[input: { sessionId: string; filePath: string }], string[]>()
    .servedByCore("session")
    .as("detachFile"),
  "agent:attach-workspace-directory": request<[input: { workspaceSlug: string; directoryPath: string }], string[]>()
    .servedByCore("session")
    .as("attachWorkspaceDirectory"),
  "agent:detach-workspace-directory": request<[input: { workspaceSlug: string; directoryPath: string }], string[]>()
    .servedByCore("session")
    .as("detachWorkspaceDirectory"),
  "agent:attach-workspace-file": request<[input: { workspaceSlug: string; filePath: string }], string[]>()
    .servedByCore("session")
    .as("attachWorkspaceFile"),
  "agent:detach-workspace-file": request<[input: { workspaceSlug: string; filePath: string }], string[]>()
    .servedByCore("session")
    .as("detachWorkspaceFile"),
  "agent:get-workspace-directories": request<[workspaceSlug: string], string[]>()
    .servedByCore("session")
    .as("getWorkspaceDirectories"),
  "agent:get-workspace-attached-files": request<[workspaceSlug: string], string[]>()
    .servedByCore("session")
    .as("getWorkspaceAttachedFiles"),
  "agent:get-worktree-repos": request<[workspaceSlug: string], WorktreeRepo[]>()
    .servedByCore("domain", "getWorktreeRepos")
    .as("getWorktreeRepos"),
  "agent:add-worktree-repo": request<[workspaceSlug: string, repo: WorktreeRepo]>()
    .servedByCore("domain", "addWorktreeRepo")
    .as("addWorktreeRepo"),
  "agent:remove-worktree-repo": request<[workspaceSlug: string, repoPath: string]>()
    .servedByCore("domain", "removeWorktreeRepo")
    .as("removeWorktreeRepo"),
};
