type Code =
  | "path-not-absolute"
  | "path-not-found"
  | "path-not-directory"
  | "path-is-filesystem-root"
  | "path-inside-config-dir"
  | "path-not-writable"
  | "manifest-invalid"
  | "already-bound"
  | "not-a-project-workspace"
  | "workspace-not-found";

/** Why a folder cannot be, or stay, a project. Its message is for the person. */
export class ProjectWorkspaceError extends Error {
  constructor(
    readonly code: Code,
    message: string,
    options?: ErrorOptions,
  ) {
    super(message, options);
    this.name = "ProjectWorkspaceError";
  }
}
