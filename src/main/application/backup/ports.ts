import type { DesktopRuntime, DesktopWindow } from "@riziro/desktop";
import type { PackingThreads } from "@riziro/storage/archives";
import type { ConversationStore } from "@riziro/storage/conversations";
import type { ConfigLayout } from "@riziro/storage/root";
import type { SecretBox } from "@riziro/storage/secrets";
import type { WorkspaceStorage } from "@riziro/storage/workspaces";
import type { AgentWorkspace, ProjectWorkspaceResult } from "@riziro/shared/messages";
import type {
  AdoptedSessions,
  ForeignSession,
  PlaceSession,
  SessionFolders,
  Sessions,
  StoredAgentSession,
} from "../../workplace/sessions";
import type { Carried } from "./interface";

export interface BackupPorts {
  layout: ConfigLayout;
  secrets: SecretBox;
  carried: Carried;
  dialogs: Pick<DesktopRuntime["dialogs"], "openFiles" | "saveFile">;
  openFolder(path: string): Promise<void>;
  homeDir: string;
  sessions: Pick<
    Sessions,
    "listWorkspaces" | "getWorkspace" | "listSessions" | "getSession" | "foldersOf" | "isOwnState" | "approvals"
  > & {
    ensureDefaultWorkspace(): AgentWorkspace;
    createWorkspace(name: string, former?: Pick<AgentWorkspace, "id" | "slug">): Promise<AgentWorkspace>;
    /** For a folder that came along, and has its place already. */
    adoptProject(
      rootPath: string,
      name: string,
      former: Pick<AgentWorkspace, "id" | "slug">,
    ): Promise<Pick<ProjectWorkspaceResult, "workspace">>;
    /** The workspace's sessions find their place in the project. Answers warnings for the person. */
    reconcileProject(workspaceId: string): Promise<string[]>;
    adoptSessions(given: readonly ForeignSession[], place: PlaceSession): Promise<AdoptedSessions>;
    packedDataOf(
      session: StoredAgentSession,
    ): { name: string; path: string; admit?: ((source: string) => Promise<unknown>) | undefined }[];
    blobsFolderOf(session: StoredAgentSession): string;
    storageOf(workspace: AgentWorkspace): WorkspaceStorage;
    /** What a running turn has said so far is in the logs when this resolves, as far as the disk takes it. */
    flush(budgetMs: number): Promise<unknown>;
  };
  conversations: Pick<ConversationStore, "listConversations" | "adoptConversations">;
  /** Every window must look at the list of conversations again. */
  conversationsChanged(): void;
  /** The person's notes are other ones now, and every window shows them. */
  notesChanged(): void;
  /** A window takes them. */
  draftsArrived(): void;
  transcripts: {
    /** The file in which the runtime remembers a session. */
    find(session: StoredAgentSession, folders: SessionFolders): Promise<string | undefined>;
    /** Makes the runtime remember what another computer's did. */
    plant(
      session: StoredAgentSession,
      folders: SessionFolders,
      file: string,
      adapt: <Value>(value: Value) => Value,
    ): Promise<Pick<StoredAgentSession, "sdkSessionId" | "piSessionFile">>;
  };
  /** What the repository of a project leaves to tools, from its root. Nothing without one. */
  ignoredFoldersIn(rootPath: string): Promise<string[]>;
  /** Undefined where their program was not built. */
  startPackingThreads(): PackingThreads | undefined;
  skillsOf(workspace: AgentWorkspace): Promise<{ slug: string; name: string; enabled: boolean }[]>;
  /** The real path, for what may be handed to agents. Throws for everything else. */
  attachablePath(path: string, list: "attachedDirectories" | "attachedFiles"): Promise<string>;
  attachPath(workspace: AgentWorkspace, list: "attachedDirectories" | "attachedFiles", path: string): Promise<void>;
  /** Files that the program has put there itself may be replaced by the person's own. */
  isStarterFile(name: string, text: string): boolean;
  /** The window in which the person opens a package. */
  showMainWindow(): Promise<DesktopWindow | undefined>;
}
