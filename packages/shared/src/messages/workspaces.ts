import { push, request } from "./row";

export const workspaceMessages = {
  "agent:select-and-upload-folder": request().as("selectAndUploadFolder"),

  "agent:list-workspaces": request().as("listAgentWorkspaces"),
  "agent:create-workspace": request<[name: string]>().as("createAgentWorkspace"),
  "agent:select-project-folder": request().as("selectProjectFolder"),
  "agent:create-project-workspace": request<[input: unknown]>().as("createProjectWorkspace"),
  "agent:open-project-workspace": request<[input: unknown]>().as("openProjectWorkspace"),
  "agent:remove-project-workspace": request<[id: string]>().as("removeProjectWorkspace"),
  "agent:relocate-project-workspace": request<[input: unknown]>().as("relocateProjectWorkspace"),
  "agent:update-workspace": request<[id: string, updates: unknown]>().as("updateAgentWorkspace"),
  "agent:delete-workspace": request<[id: string]>().as("deleteAgentWorkspace"),
  "agent:reorder-workspaces": request<[orderedIds: string[]]>().as("reorderAgentWorkspaces"),
  "agent:get-workspace-heatmap-daily": request<[workspaceId: string]>().as("getWorkspaceHeatmapDaily"),

  "agent-workspaces:changed": push().as("onAgentWorkspacesChanged"),

  "agent:save-files-to-session": request<[input: unknown]>().as("saveFilesToAgentSession"),
  "agent:save-files-to-workspace": request<[input: unknown]>().as("saveFilesToWorkspaceFiles"),
  "agent:get-workspace-files-path": request<[workspaceSlug: string]>().as("getWorkspaceFilesPath"),
  "agent:open-folder-dialog": request().as("composer.agent.openFolderDialog").as("openFolderDialog"),
  "agent:attach-directory": request<[input: unknown]>().as("composer.agent.attachDirectory").as("attachDirectory"),
  "agent:detach-directory": request<[input: unknown]>().as("detachDirectory"),
  "agent:attach-file": request<[input: unknown]>().as("attachFile"),
  "agent:detach-file": request<[input: unknown]>().as("detachFile"),
  "agent:attach-workspace-directory": request<[input: unknown]>().as("attachWorkspaceDirectory"),
  "agent:detach-workspace-directory": request<[input: unknown]>().as("detachWorkspaceDirectory"),
  "agent:attach-workspace-file": request<[input: unknown]>().as("attachWorkspaceFile"),
  "agent:detach-workspace-file": request<[input: unknown]>().as("detachWorkspaceFile"),
  "agent:get-workspace-directories": request<[workspaceSlug: string]>().as("getWorkspaceDirectories"),
  "agent:get-workspace-attached-files": request<[workspaceSlug: string]>().as("getWorkspaceAttachedFiles"),
  "agent:get-worktree-repos": request<[workspaceSlug: string]>().scoped("getWorktreeRepos"),
  "agent:add-worktree-repo": request<[workspaceSlug: string, repo: unknown]>().scoped("addWorktreeRepo"),
  "agent:remove-worktree-repo": request<[workspaceSlug: string, repoPath: string]>().scoped("removeWorktreeRepo"),
};
