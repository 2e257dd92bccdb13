/**
 * Who serves an operation on one session: the selected Core, or this desktop from its own stores. The desktop answers
 * only when no Core owns the sessions; a Core out of reach is a refusal, never a reason to fall back.
 */
import { isCoreSessionId, parseCoreSessionId } from "@riziro/shared/core-target";
import { markSelection, type CoreClient, type CoreSelection, type CoreSession, type CoreTargets } from "./selection";

export interface SessionRoute {
  client: CoreClient;
  /** The id under which this client knows the session. */
  sessionId: string;
  /** Only for a remote Core. */
  coreId?: string;
}

/** Undefined: the desktop serves the session itself. */
export function resolveSessionClientRoute(selection: CoreSelection, sessionId: string): SessionRoute | undefined {
  if (selection.owner !== "remote-core" && isCoreSessionId(sessionId)) throw new Error("远程会话不能由本机Core处理");
  return routeTo(selection, sessionId, "会话不属于当前Core或连接不可用");
}

/** Runs the operation on the Core that owns the session. Undefined: the desktop serves it itself. */
export async function runOnOwningCore(
  targets: CoreTargets,
  sessionId: string,
  operation: (client: CoreClient, sessionId: string) => Promise<CoreSession>,
): Promise<CoreSession | undefined> {
  const route = routeTo(targets.selection(), sessionId, "当前远程会话不可用");
  if (!route) return undefined;
  const isCurrent = markSelection(targets);
  const session = await operation(route.client, route.sessionId);
  if (!isCurrent()) throw new Error("Core 已切换，忽略旧会话响应");
  return route.coreId === undefined ? session : { ...session, id: sessionId };
}

function routeTo(selection: CoreSelection, sessionId: string, refusal: string): SessionRoute | undefined {
  const { client } = selection;
  switch (selection.owner) {
    case "desktop":
      return undefined;
    case "local-core":
      if (!client) throw new Error("本地Core未就绪");
      return { client, sessionId };
    case "remote-core": {
      const parsed = parseCoreSessionId(sessionId);
      if (!client || parsed?.coreId !== selection.coreId) throw new Error(refusal);
      return { client, ...parsed };
    }
  }
}
