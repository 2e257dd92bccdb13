import type { PageMessages } from "@riziro/desktop";
import type { ConfigLayout } from "@riziro/session-store/root";
import type { AgentRuntime } from "@riziro/shared/sessions";
import type { Presets } from "../agent-setup";
import type { Attachments } from "../attachments";

export interface SessionsPorts {
  layout: ConfigLayout;
  windows: Pick<PageMessages, "sendToAll">;
  presets(): Pick<Presets, "policyOf" | "referenceOf" | "bindingForNewSession">;
  attachments: Pick<Attachments, "backUp">;
  /** The one that the person has chosen for new sessions. */
  preferredRuntime(): AgentRuntime;
  /** A Core owns the sessions, and the desktop's own must stay as they are. */
  isOwnedByCore(): boolean;
  countArchivedConversations(): number;
  /** A page asked for the sessions or the workspaces, and their list cannot be read. */
  listUnreadable(): void;
}
