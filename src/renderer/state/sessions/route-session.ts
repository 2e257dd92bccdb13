import type { CoreTargetSnapshot } from "@riziro/shared";
import type { WindowNavigationRequest, WindowSessionRef } from "@riziro/shared/messages";
import { desktopAPI } from "../../lib/desktop-api";
import { isStillAt, type NotedPlace } from "../../lib/hands";
import { toast } from "../../lib/toast";
import { coreTargetStateAtom, isCurrentCoreScope, type Store } from "../core-target/core-target-atoms";
import { isSameCore } from "../core-target/core-rules";
import { tabsAtom } from "../tabs/tab-atoms";
import { leadBelowSettings } from "../settings/settings-dialog";
import { activateTab } from "./activate-tab";

/** "local": open in this window; "other": another window shows it; "blocked": nobody could open it now. */
export type SessionRoute = "local" | "other" | "blocked";

interface NavigationIntent {
  session: WindowSessionRef;
  core: CoreTargetSnapshot;
  /** Answers whether the person was led there. */
  open(): boolean;
}

/** What this window would open, while the host finds out whether another window shows it. */
const intents = new Map<string, NavigationIntent>();

/** The host refuses a second question about a session while it asks about it, and a double click puts two. */
const routings = new Map<string, Promise<SessionRoute>>();

/**
 * A session is shown by one window at a time: the host tells which one, and that window comes forward, unless the person
 * has gone on from `place`.
 */
export function routeToSessionWindow(
  store: Store,
  { type, sessionId }: WindowSessionRef,
  place: NotedPlace,
  open: () => boolean,
  focusOther = true,
): Promise<SessionRoute> {
  const key = `${type}:${sessionId}`;
  const routing =
    routings.get(key) ??
    askHost(store, { type, sessionId }, open, focusOther && isStillAt(place)).finally(() => routings.delete(key));
  routings.set(key, routing);
  return routing;
}

async function askHost(
  store: Store,
  session: WindowSessionRef,
  open: () => boolean,
  focusOther: boolean,
): Promise<SessionRoute> {
  const intentId = crypto.randomUUID();
  intents.set(intentId, { session, core: store.get(coreTargetStateAtom), open });
  try {
    const route = await desktopAPI.focusSessionWindow(session, intentId, focusOther);
    if (route === "blocked" && focusOther) toast.info("会话正在交接或归属未确认，请稍后重试");
    return route;
  } catch (error) {
    console.error("[会话导航] 未能确认窗口归属:", error);
    if (focusOther) toast.error("无法确认会话所在窗口，请稍后重试");
    return "blocked";
  } finally {
    intents.delete(intentId);
  }
}

/** Answers the host, which asks the windows who has a session, and then tells one of them to show it. */
export function handleSessionNavigation(store: Store, request: WindowNavigationRequest): boolean {
  if (!isCurrentCoreScope(store, request.core)) throw new Error("窗口 Core 尚未就绪或已变化");
  const { action, intentId, session } = request;
  const findTab = () =>
    store.get(tabsAtom).find(({ type, sessionId }) => type === session.type && sessionId === session.sessionId);

  if (action === "open-local") {
    const intent = intents.get(intentId);
    const isMeant =
      intent?.session.type === session.type &&
      intent.session.sessionId === session.sessionId &&
      isSameCore(intent.core, store.get(coreTargetStateAtom));
    if (!isMeant) return false;
    intents.delete(intentId);
    if (intent.open()) leadBelowSettings(store);
  }
  const tab = findTab();
  if (tab && action === "activate") {
    activateTab(store, tab);
    leadBelowSettings(store);
  }
  return tab !== undefined;
}
