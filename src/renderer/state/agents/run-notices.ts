import type { RunCompletion } from "@riziro/shared/messages";
import { noticeOfRequest, requestsInSight, type PersonRequest } from "@riziro/shared/permissions";
import { describeRunFailure, noticeOfEnd } from "@riziro/shared/sessions";
import { atom, type Getter } from "jotai";
import { desktopAPI } from "../../lib/desktop-api";
import { notePlace } from "../../lib/hands";
import { sayAloud } from "../../lib/say-aloud";
import { toast } from "../../lib/toast";
import type { Store } from "../core-target/core-target-atoms";
import { goalAtomOf } from "../goals/goals";
import { showAppNotification } from "../notices/app-notification";
import { openSession } from "../sessions/open-session";
import { tabsAtom } from "../tabs/tab-atoms";
import { seenSessionIdAtom } from "../tabs/work-surfaces";
import { childrenAtomOf } from "./children";
import { agentSessionsByIdAtom, showWaitingSessions } from "./session-list";
import { agentStateOf, workingSessionsAtom } from "./session-state";

export function tellOfEnd(store: Store, end: RunCompletion): void {
  const { sessionId } = end;
  showWaitingSessions(store);
  const session = store.get(agentSessionsByIdAtom).get(sessionId);
  if (!session) return;
  const { title } = session;
  const goal = store.get(goalAtomOf(sessionId));
  const notice = noticeOfEnd({ end, session, goal, children: store.get(childrenAtomOf(sessionId)) });
  if (!notice) return;
  const { isSuccess, ...words } = notice;
  showAppNotification(store, { ...words, sessionId, ...(isSuccess && { sound: "taskComplete" }) });

  const failure = describeRunFailure(end);
  const isInFront = store.get(seenSessionIdAtom) === sessionId;
  if (isInFront && end.stoppedByUser) sayAloud("已停止");
  // An error stands in the session itself, with what to do about it.
  if (!failure || (isInFront && end.endReason === "error")) return;
  toast.warning(failure, {
    duration: 8000,
    ...(!isInFront && { description: title, action: { label: "查看", onClick: () => open(store, sessionId) } }),
  });
}

export function tellOfRequest(store: Store, request: PersonRequest): void {
  const { sessionId } = request;
  showWaitingSessions(store);
  const notice = noticeOfRequest(request, titleOf(store, sessionId));
  showAppNotification(store, {
    ...notice,
    sessionId,
    sound: request.kind === "plan" ? "exitPlanMode" : "permissionRequest",
  });
  // Who looks at another place of this window would only hear it.
  const seenId = store.get(seenSessionIdAtom);
  if (!document.hasFocus() || seenId === sessionId || !hasTab(store.get, sessionId)) return;
  const parentId = store.get(agentSessionsByIdAtom).get(sessionId)?.parentSessionId;
  // Beside its parent a child is seen: a notice would only cover what the parent has written.
  if (parentId && parentId === seenId) return sayAloud(`${notice.title}：${notice.body}`);
  showRequest(store, request, 8000);
}

function showRequest(store: Store, request: PersonRequest, duration: number): void {
  const { sessionId } = request;
  const { title, body } = noticeOfRequest(request, titleOf(store, sessionId));
  toast.info(title, {
    id: requestNoticeOf(sessionId),
    duration,
    description: body,
    action: { label: "查看", onClick: () => open(store, sessionId) },
  });
}

const hasTab = (get: Getter, sessionId: string) =>
  get(tabsAtom).some((tab) => tab.type === "agent" && tab.sessionId === sessionId);

/** What is asked by sessions that have no tab here, the first request of each. Beside its parent a child is seen. */
const hiddenRequestsAtom = atom((get): readonly PersonRequest[] => {
  const seenId = get(seenSessionIdAtom);
  return [...get(workingSessionsAtom).keys()].flatMap((id) => {
    const { requests, record } = agentStateOf(id);
    const session = get(record);
    // A session's title and its parent are known once the list has been read.
    if (!session || hasTab(get, id) || (seenId !== null && session.parentSessionId === seenId)) return [];
    return requestsInSight(get(requests))
      .slice(0, 1)
      .map(({ request }) => request);
  });
});

/** Of those nothing else in the window may ever tell, so their notices stay until somebody has come or answered. */
export function tellOfHiddenRequests(store: Store): () => void {
  let told: readonly PersonRequest[] = [];
  function update(): void {
    const hidden = store.get(hiddenRequestsAtom);
    const isAmong = (list: readonly PersonRequest[], { sessionId }: PersonRequest) =>
      list.some((each) => each.sessionId === sessionId);
    for (const request of told) if (!isAmong(hidden, request)) toast.dismiss(requestNoticeOf(request.sessionId));
    for (const request of hidden) if (!told.includes(request)) showRequest(store, request, Infinity);
    told = hidden;
  }
  update();
  return store.sub(hiddenRequestsAtom, update);
}

const requestNoticeOf = (sessionId: string | null) => `request:${sessionId}`;

/** The request has been answered, wherever that was. */
export function clearRequestNotice(sessionId: string): void {
  toast.dismiss(requestNoticeOf(sessionId));
  desktopAPI
    .withdrawDesktopNotifications(sessionId)
    .catch((error: unknown) => console.warn("[通知] 撤回桌面通知失败:", error));
}

/** The session itself shows what it asks, so its notice goes when the person comes. */
export const clearSeenRequests = (store: Store): (() => void) =>
  store.sub(seenSessionIdAtom, () => void toast.dismiss(requestNoticeOf(store.get(seenSessionIdAtom))));

export function followNoticeClicks(store: Store): () => void {
  return desktopAPI.onDesktopNotificationClicked((sessionId) => sessionId && open(store, sessionId, notePlace()));
}

const titleOf = (store: Store, sessionId: string) => store.get(agentSessionsByIdAtom).get(sessionId)?.title;

function open(store: Store, sessionId: string, place = notePlace()): void {
  const title = titleOf(store, sessionId);
  if (title !== undefined) void openSession(store, { type: "agent", sessionId, title }, place);
}
