export {
  createWorkspaceFolders,
  WorkspaceRootMissingError,
  type WorkspaceFolders,
  type WorkspaceStorage,
} from "./workspace-folders";
