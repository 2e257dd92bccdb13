/**
 * A window fetches a session that another one shows. The page that has it hands the tab over, the page that wants it
 * takes it, and only then does the first one let go: until the end one of them has it.
 */
import { isDeepStrictEqual } from "node:util";
import type { DesktopWindow } from "@riziro/desktop";
import { isRecord } from "@riziro/shared";
import type { WindowMoveResult, WindowSessionRef, WindowTab } from "@riziro/shared/messages";
import { randomUUID } from "node:crypto";
import type { AppWindows } from "./app-windows";
import { watchPages } from "./watch-pages";
import { coreServing, sessionKey, type WindowCore } from "./window-core";
import type { WindowReplies } from "./window-replies";
import { normalizeWindowSessions, normalizeWindowTab, sameSession } from "./window-tab";

const RELEASE_LIMIT_MS = 5_000;

export interface SessionMoverPorts {
  appWindows: AppWindows;
  replies: WindowReplies;
  currentCore(): WindowCore;
  /** Keys of the sessions that are on their way between windows, or asked about. */
  sessionsInTransit: Set<string>;
}

export type MoveSessionHere = (target: DesktopWindow, session: unknown) => Promise<WindowMoveResult>;

export function createSessionMover(ports: SessionMoverPorts): MoveSessionHere {
  const { appWindows, replies, currentCore, sessionsInTransit } = ports;
  const receiving = new Set<DesktopWindow>();

  async function move(target: DesktopWindow, given: unknown): Promise<void> {
    const session = normalizeWindowSessions([given])[0]!;
    const record = appWindows.recordOf(target);
    if (!record || record.handoffId) throw new Error("目标窗口不可用");
    const shows = (window: DesktopWindow) => appWindows.showing(session).some((each) => each.window === window);
    if (shows(target)) throw new Error("此会话已在当前窗口打开");
    const core = coreServing(currentCore(), session);
    if (!core) throw new Error("目标窗口 Core 不匹配或尚未就绪");
    const [source, another] = appWindows.showing(session, target);
    if (!source) throw new Error("源窗口已关闭或不再持有会话");
    if (another) throw new Error("会话在多个窗口中打开，无法确定草稿来源");
    const key = sessionKey(currentCore(), session);
    if (sessionsInTransit.has(key) || receiving.has(target)) throw new Error("会话正在移窗");

    const watch = watchPages([source, record]);
    const check = () => {
      const isSameCore = isDeepStrictEqual(coreServing(currentCore(), session), core);
      if (watch.gone.aborted || !isSameCore || !shows(source.window)) {
        throw new Error("窗口、会话归属或 Core 已变更，未完成交接");
      }
    };
    sessionsInTransit.add(key);
    receiving.add(target);
    try {
      const handed = await replies.ask(source.window, "window:move-prepare", { session, core }, watch.gone);
      const tab = tabFrom(handed, session);
      check();
      const taken = await replies.ask(target, "window:move-accept", { tab, core }, watch.gone);
      if (!isRecord(taken) || taken.ok !== true) throw new Error(errorIn(taken) ?? "目标窗口未接受会话");
      check();
      if (!shows(target)) throw new Error("目标窗口未确认会话归属");
      source.window.send("window:tab-handoff", {
        handoffId: randomUUID(),
        status: "committed",
        tab,
        sourceCore: core,
        existingWindowMove: true,
        ...(core.generation !== undefined && { sourceGeneration: core.generation }),
      });
      if (!(await isReleased(() => shows(source.window), watch.gone))) {
        throw new Error("目标已收到会话，但源标签未移除；请检查是否有新草稿或子会话");
      }
      if (!shows(target)) throw new Error("目标窗口或 Core 已变化");
      appWindows.notifyChanged();
    } finally {
      watch.end();
      receiving.delete(target);
      sessionsInTransit.delete(key);
    }
  }

  /** The page reports its sessions as soon as it has closed the tab. A page that is gone shows nothing. */
  async function isReleased(isShown: () => boolean, gone: AbortSignal): Promise<boolean> {
    const deadline = performance.now() + RELEASE_LIMIT_MS;
    while (isShown() && !gone.aborted) {
      if (performance.now() > deadline) return false;
      await new Promise((resolve) => setTimeout(resolve, 20));
    }
    return true;
  }

  return async (target, session) => {
    try {
      await move(target, session);
      return { ok: true };
    } catch (error) {
      return { ok: false, error: (error as Error).message || "移窗失败" };
    }
  };
}

/** Whole, or not at all: a draft that would not fit must not be cut. */
function tabFrom(handed: unknown, session: WindowSessionRef): WindowTab {
  if (!isRecord(handed) || !isRecord(handed.tab)) throw new Error(errorIn(handed) ?? "源窗口无法交付会话");
  const tab = normalizeWindowTab(handed.tab);
  const kept = ["id", "draft", "draftHtml", "parentSessionId"] as const;
  const given = handed.tab;
  if (!tab || !sameSession(tab, session) || kept.some((field) => (given[field] || undefined) !== tab[field])) {
    throw new Error("无法完整移交此标签或草稿，已保留源标签");
  }
  return tab;
}

const errorIn = (reply: unknown) =>
  isRecord(reply) && typeof reply.error === "string" && reply.error ? reply.error : undefined;
