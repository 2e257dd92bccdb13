/** Which Core owns the data that a page asks for. A message's row says whether a Core may serve it. */
import type { PageMessages } from "@riziro/desktop";
import type { CoreTargetSnapshot } from "@riziro/shared/core-target";
import { answeredByOwner } from "./answered-by-owner";
import { desktopAlone, markSelection, type CoreSession, type CoreTargets } from "./selection";
import { resolveSessionClientRoute, runOnOwningCore, type SessionRoute } from "./session-routes";

export type { CoreClient, CoreSelection, CoreSession, CoreTargets } from "./selection";
export type { SessionRoute } from "./session-routes";

export interface Core {
  listTargets(): CoreTargetSnapshot;
  /** While true, the desktop's own stores of sessions, chat and planning refuse writes. */
  ownsBusinessData(): boolean;
  /** Taken before a wait, it tells afterwards whether the same Core still answers for the same target. */
  mark(): () => boolean;
  /** The messages on which all features register: what a Core may serve is answered by whoever owns the data. */
  answeredByOwner(messages: PageMessages): PageMessages;

  // Each answers undefined when the desktop serves the session from its own stores.
  resolveSessionClientRoute(sessionId: string): SessionRoute | undefined;
  routeSessionUiAction(sessionId: string, action: unknown): Promise<CoreSession | undefined>;
  routeSessionMetaUpdate(sessionId: string, patch: unknown): Promise<CoreSession | undefined>;
}

export function createCore(targets: CoreTargets = desktopAlone): Core {
  return {
    listTargets: () => targets.snapshot(),
    ownsBusinessData: () => targets.selection().owner !== "desktop",
    mark: () => markSelection(targets),
    answeredByOwner: (messages) => answeredByOwner(messages, targets),
    resolveSessionClientRoute: (sessionId) => resolveSessionClientRoute(targets.selection(), sessionId),
    routeSessionUiAction: (sessionId, action) =>
      runOnOwningCore(targets, sessionId, (client, id) => client.applySessionUiAction(id, action)),
    routeSessionMetaUpdate: (sessionId, patch) =>
      runOnOwningCore(targets, sessionId, (client, id) => client.updateSessionMeta(id, patch)),
  };
}
