import type { Git } from "@riziro/storage/git";
import type { ConfigLayout } from "@riziro/storage/root";
import type { CommittedFile } from "@riziro/storage/shadow-git";
import type { WorkspaceStorage } from "@riziro/storage/workspaces";
import type { AgentWorkspace, StashedWork } from "@riziro/shared/messages";
import type { AttachedPaths } from "../../workplace/files";
import type { SessionFolders, Sessions } from "../../workplace/sessions";

export interface CapturesPorts {
  layout: Pick<ConfigLayout, "configDir" | "shadowGitDir">;
  /** What runs in a repository's thread, built. */
  threadProgram: string;
  git(): Promise<Git | undefined>;
  sessions: Pick<Sessions, "foldersOf" | "listWorkspaces" | "getWorkspace">;
  /** What is staged in the repositories there. Absolute paths. */
  stagedIn(folder: string): Promise<string[]>;
  /** What is put aside in them, the newest first. */
  stashesIn(folder: string): Promise<StashedWork[]>;
  /** How the last commit has a file, and when one last changed it. */
  committedFile(path: string): Promise<CommittedFile>;
  storageOf(workspace: AgentWorkspace): WorkspaceStorage;
  /** What the host itself writes in a session's folder. */
  writtenByHost(folders: SessionFolders): string[];
  /** `noteChange` is told from now on when files change there. */
  followFiles(sessionId: string): void;
  /** What is attached to the session and to its workspace. */
  attachedTo(sessionId: string): AttachedPaths;
}
