export { isProjectThere, ProjectMovedError } from "./project-there";
export {
  assertWorkspaceThere,
  createWorkspaceFolders,
  WorkspaceRootMissingError,
  type WorkspaceFolders,
  type WorkspaceStorage,
} from "./workspace-folders";
export { createWorkspaceList, type WorkspaceList, type WorkspaceListOptions } from "./workspace-list";
