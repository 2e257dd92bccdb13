export { isProjectThere, ProjectMovedError } from "./project-there";
export {
  assertWorkspaceThere,
  createWorkspaceFolders,
  WorkspaceRootMissingError,
  type WorkspaceStorage,
} from "./workspace-folders";
export { createWorkspaceList } from "./workspace-list";
