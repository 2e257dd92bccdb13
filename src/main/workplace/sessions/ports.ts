import type { Dialogs, PageMessages } from "@riziro/desktop";
import type { ConfigLayout } from "@riziro/storage/root";
import type { AgentRuntime } from "@riziro/shared/sessions";
import type { Presets } from "../../agents/agent-setup";
import type { Attachments } from "../../models/attachments";
import type { Chat } from "../../models/chat";
import type { SessionLocks } from "../session-locks";

export interface SessionsPorts {
  layout: ConfigLayout;
  locks: Pick<SessionLocks, "isRunning" | "keepsProcesses" | "otherWorkIn" | "hold" | "release">;
  windows: Pick<PageMessages, "sendToAll">;
  dialogs: Pick<Dialogs, "openFiles" | "saveFile">;
  presets(): Pick<
    Presets,
    "policyOf" | "referenceOf" | "presentIdOf" | "bindingForNewSession" | "modelForNewSession" | "takeAlong"
  >;
  attachments: Pick<Attachments, "backUp" | "read">;
  /** The one that the person has chosen for new sessions. */
  preferredRuntime(): AgentRuntime;
  readConversation: Chat["readForModel"];
  /** Some work of the last run could not be finished. */
  tellUnfinished(text: string): void;
  /** A page asked for the sessions or the workspaces, and their list cannot be read. */
  listUnreadable(): void;
}
