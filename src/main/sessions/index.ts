import type { PageMessages } from "@riziro/desktop";
import type { ConfigLayout } from "@riziro/session-store/root";
import { createSessionIndexStore, type SessionIndexStore } from "@riziro/session-store/sessions";
import { normalizeAgentSessionRecord } from "@riziro/shared/sessions";

export type * from "./face";

export interface SessionsPorts {
  layout: Pick<ConfigLayout, "agentSessionsIndexPath">;
  /** A Core owns the sessions, and the desktop's own must stay as they are. */
  isOwnedByCore(): boolean;
  countArchivedConversations(): number;
  /** A page asked for the list, and it cannot be read. */
  listUnreadable(): void;
}

interface SessionList {
  readonly index: SessionIndexStore;
  registerHandlers(messages: PageMessages): void;
}

export function createSessions(ports: SessionsPorts): SessionList {
  const { layout, isOwnedByCore, countArchivedConversations, listUnreadable } = ports;
  const index = createSessionIndexStore(layout.agentSessionsIndexPath, { readOnly: isOwnedByCore });
  return {
    index,
    registerHandlers(messages) {
      messages.handle("agent:list-sessions", (_, includeArchived) => {
        try {
          return index.list(includeArchived === true).map(normalizeAgentSessionRecord);
        } catch (error) {
          listUnreadable();
          throw error;
        }
      });
      messages.handle("agent:get-archived-counts", () => ({
        conversations: countArchivedConversations(),
        agentSessions: index.countArchived(),
      }));
      // Nothing in this program creates a workspace yet, so there is none.
      messages.handle("agent:list-workspaces", () => []);
    },
  };
}
