import type { DesktopRuntime } from "@riziro/desktop";
import type { ConfigLayout } from "@riziro/storage/root";
import type { WorkspaceStorage } from "@riziro/storage/workspaces";
import type { AgentWorkspace } from "@riziro/shared/messages";
import type { Sessions } from "../sessions";

/** Something outside a project that the project's own configuration names, by its real path. */
export interface OutsidePath {
  kind: "directory" | "file";
  value: string;
}

export interface FilesPorts {
  layout: ConfigLayout;
  homeDir: string;
  desktop: Pick<DesktopRuntime, "dialogs" | "system"> & { messages: Pick<DesktopRuntime["messages"], "sendToAll"> };
  sessions: Pick<Sessions, "listWorkspaces" | "listSessions" | "getSession" | "updateSession" | "foldersOf">;
  storageOf(workspace: AgentWorkspace): WorkspaceStorage;
  /** The folder that a workspace's sessions share; it exists when this returns. */
  prepareSharedFiles(workspace: AgentWorkspace): string;
  approvals: {
    isApproved(workspace: AgentWorkspace, path: OutsidePath): boolean;
    approve(workspace: AgentWorkspace, path: OutsidePath): void;
  };
}
