import type { WindowAcceptRequest, WindowMoveResult, WindowSessionRef, WindowTab } from "@riziro/shared/messages";
import { atom } from "jotai";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { noteArrival } from "../../lib/hands";
import { toast } from "../../lib/toast";
import { isCurrentCoreScope, type Store } from "../core-target/core-target-atoms";
import { openHere } from "../sessions/open-session";
import { tabsAtom } from "../tabs/tab-atoms";
import { isSessionTab, type TabRecord } from "../tabs/tab-record";
import { findTerminals } from "../terminals/find-terminals";
import { isMainWindowAtom } from "./window-atoms";

// A session's tab goes from window to window. Its draft needs no luggage: all windows share the drafts and their files.

const isOf =
  ({ type, sessionId }: WindowSessionRef) =>
  (tab: TabRecord) =>
    tab.type === type && tab.sessionId === sessionId;

/** What this window gives away when another one wants the session. */
export function handOver(store: Store, session: WindowSessionRef): { tab: WindowTab } | { error: string } {
  const tab = store.get(tabsAtom).find(isOf(session));
  if (!tab || !isSessionTab(tab)) return { error: "会话不在源窗口" };
  const { id, type, sessionId, title } = tab;
  return { tab: { id, type, sessionId, title } };
}

/** The tab goes once the other window shows it. */
async function give(
  store: Store,
  session: WindowSessionRef,
  hand: (tab: WindowTab) => Promise<{ ok: true } | { ok: false; error: string }>,
  failure: string,
): Promise<void> {
  try {
    const handed = handOver(store, session);
    const answer = "tab" in handed ? await hand(handed.tab) : { ok: false as const, ...handed };
    if (!answer.ok) toast.error(answer.error || "移动会话失败");
  } catch (error) {
    toast.error(failureText(error, failure));
  }
}

export const moveToNewWindow = (store: Store, session: WindowSessionRef) =>
  give(store, session, desktopAPI.openTabInNewWindow, "创建新窗口失败");

/** With its last session a window beside the main one goes too. */
export const moveToMainWindow = (store: Store, session: WindowSessionRef) =>
  give(store, session, desktopAPI.returnTabToMain, "移动会话失败");

/** The session that this window has asked for, until it has come. */
let awaited: WindowSessionRef | null = null;

/** Fetches a session that another window shows. */
export async function moveSessionHere(session: WindowSessionRef): Promise<void> {
  if (awaited) return void toast.error("此窗口正在接收会话");
  awaited = session;
  try {
    const answer = await desktopAPI.moveSessionToThisWindow(session);
    if (!answer.ok) toast.error(answer.error || "移动会话失败");
  } catch (error) {
    toast.error(failureText(error, "移动会话失败"));
  } finally {
    awaited = null;
  }
}

/** The host brings what this window has asked for. `report` tells it that the session is here. */
export async function takeIn(
  store: Store,
  { tab, core }: WindowAcceptRequest,
  report: () => Promise<void>,
): Promise<WindowMoveResult> {
  if (awaited?.type !== tab.type || awaited.sessionId !== tab.sessionId) return { ok: false, error: "移入请求已失效" };
  if (!isCurrentCoreScope(store, core)) return { ok: false, error: "目标窗口尚未就绪" };
  if (store.get(tabsAtom).some(isOf(tab))) return { ok: false, error: "目标窗口已有此标签" };
  openHere(store, tab, noteArrival());
  findTerminals(store);
  await report();
  return isCurrentCoreScope(store, core) ? { ok: true } : { ok: false, error: "目标窗口 Core 已变化" };
}

/** A window beside the main one goes with its last session. */
export function closeWhenEmpty(store: Store): void {
  if (!store.get(isMainWindowAtom) && !store.get(tabsAtom).some(isSessionTab)) void desktopAPI.windowClose();
}

/** A window of its own would not change anything for the only session of a window beside the main one. */
export const canLeaveAtom = atom((get) => get(isMainWindowAtom) || get(tabsAtom).filter(isSessionTab).length > 1);

const landing = new BroadcastChannel("tab-landing");
const ANSWER_TIME_MS = 120;

type Landing =
  | { drop: string; x: number; y: number }
  | { claim: string; by: string; focusedAt: number }
  | { fetch: WindowSessionRef; at: string };

/** A tab was dropped outside its window: the window under the pointer takes it, else it gets one of its own. */
export async function dropOutside(store: Store, session: WindowSessionRef, x: number, y: number): Promise<void> {
  const drop = crypto.randomUUID();
  const claims: Extract<Landing, { claim: string }>[] = [];
  const listen = ({ data }: MessageEvent<Landing>) => "claim" in data && data.claim === drop && claims.push(data);
  landing.addEventListener("message", listen);
  landing.postMessage({ drop, x, y });
  await new Promise((resolve) => setTimeout(resolve, ANSWER_TIME_MS));
  landing.removeEventListener("message", listen);
  // Of windows that lie over each other, the one that was in front last is on top.
  const [nearest] = claims.sort((one, other) => other.focusedAt - one.focusedAt);
  if (nearest) landing.postMessage({ fetch: session, at: nearest.by });
  else if (store.get(canLeaveAtom)) await moveToNewWindow(store, session);
}

/** Lets tabs be dropped on this window; returns the end of it. */
export function catchTabs(): () => void {
  const own = crypto.randomUUID();
  let focusedAt = 0;
  const onFocus = () => (focusedAt = Date.now());
  const onMessage = ({ data }: MessageEvent<Landing>) => {
    if ("drop" in data) {
      const isOver =
        data.x >= screenX && data.x < screenX + outerWidth && data.y >= screenY && data.y < screenY + outerHeight;
      if (isOver && document.visibilityState === "visible")
        landing.postMessage({ claim: data.drop, by: own, focusedAt });
    } else if ("fetch" in data && data.at === own) {
      void moveSessionHere(data.fetch);
    }
  };
  window.addEventListener("focus", onFocus);
  landing.addEventListener("message", onMessage);
  return () => {
    window.removeEventListener("focus", onFocus);
    landing.removeEventListener("message", onMessage);
  };
}
