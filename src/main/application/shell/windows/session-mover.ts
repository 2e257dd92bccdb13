/**
 * A session goes from one open window to another. The page that has it hands the tab over, the other page takes it, and
 * only then does the first one let go: until the end one of them has it.
 */
import { isDeepStrictEqual } from "node:util";
import type { DesktopWindow } from "@riziro/desktop";
import { isRecord } from "@riziro/shared";
import type { WindowCoreRef, WindowMoveResult, WindowSessionRef, WindowTab } from "@riziro/shared/messages";
import { randomUUID } from "node:crypto";
import type { AppWindowRecord, AppWindows } from "./app-windows";
import { watchPages } from "./watch-pages";
import { coreServing, sessionKey, type WindowCore } from "./window-core";
import type { WindowReplies } from "./window-replies";
import { normalizeWindowSessions, normalizeWindowTab, sameSession } from "./window-tab";

const REPORT_LIMIT_MS = 5_000;

interface SessionMoverPorts {
  appWindows: AppWindows;
  replies: WindowReplies;
  coreOf(window: DesktopWindow): WindowCore;
  /** Keys of the sessions that are on their way between windows, or asked about. */
  sessionsInTransit: Set<string>;
}

export interface SessionMover {
  /** A window fetches a session that another one shows. */
  moveHere(target: DesktopWindow, session: unknown): Promise<WindowMoveResult>;
  /** A window beside the main one gives it a session. */
  returnToMain(source: DesktopWindow, tab: unknown): Promise<WindowMoveResult>;
}

export function createSessionMover(ports: SessionMoverPorts): SessionMover {
  const { appWindows, replies, coreOf, sessionsInTransit } = ports;
  const receiving = new Set<DesktopWindow>();
  const shows = ({ window }: AppWindowRecord, session: WindowSessionRef) =>
    appWindows.showing(session).some((each) => each.window === window);

  async function moveHere(target: DesktopWindow, given: unknown): Promise<void> {
    const session = normalizeWindowSessions([given])[0]!;
    const record = appWindows.recordOf(target);
    if (!record || record.handoffId) throw new Error("目标窗口不可用");
    if (shows(record, session)) throw new Error("此会话已在当前窗口打开");
    const core = coreServing(coreOf(target), session);
    if (!core) throw new Error("目标窗口 Core 不匹配或尚未就绪");
    const [source, another] = appWindows.showing(session, target);
    if (!source) throw new Error("源窗口已关闭或不再持有会话");
    const sourceCore = coreServing(coreOf(source.window), session);
    if (!sourceCore) throw new Error("源窗口 Core 不匹配或尚未就绪");
    if (another) throw new Error("会话在多个窗口中打开，无法确定草稿来源");

    await inTransit(session, source, record, async (gone) => {
      const check = () => {
        const isSameCore =
          isDeepStrictEqual(coreServing(coreOf(target), session), core) &&
          isDeepStrictEqual(coreServing(coreOf(source.window), session), sourceCore);
        if (gone.aborted || !isSameCore || !shows(source, session)) {
          throw new Error("窗口、会话归属或 Core 已变更，未完成交接");
        }
      };
      const handed = await replies.ask(source.window, "window:move-prepare", { session, core: sourceCore }, gone);
      const tab = tabFrom(handed, session);
      check();
      const taken = await replies.ask(target, "window:move-accept", { tab, core }, gone);
      if (!isRecord(taken) || taken.ok !== true) throw new Error(errorIn(taken) ?? "目标窗口未接受会话");
      check();
      if (!shows(record, session)) throw new Error("目标窗口未确认会话归属");
      await release(source, tab, sourceCore, gone);
      if (!shows(record, session)) throw new Error("目标窗口或 Core 已变化");
    });
  }

  async function returnToMain(window: DesktopWindow, given: unknown): Promise<void> {
    const source = appWindows.recordOf(window);
    if (!source || source.isPrimary) throw new Error("只有独立会话窗口可以移回主窗口");
    const main = appWindows.primary();
    if (!main) throw new Error("主窗口不存在或已关闭");
    const tab = normalizeWindowTab(given) ?? source.initialTab;
    if (!tab) throw new Error("会话信息缺失");
    const core = coreServing(coreOf(source.window), tab);
    if (!core || !coreServing(coreOf(main.window), tab)) throw new Error("目标窗口 Core 不匹配或尚未就绪");

    await inTransit(tab, source, main, async (gone) => {
      await main.window.focus();
      main.window.send("window:reattach-tab", tab);
      if (!(await comesTrue(() => shows(main, tab), gone))) throw new Error("主窗口没有接收会话，标签仍在这里");
      await release(source, tab, core, gone);
    });
  }

  /** A session goes one way at a time, and a window takes one at a time. `gone` tells when a page of the two is. */
  async function inTransit(
    session: WindowSessionRef,
    source: AppWindowRecord,
    target: AppWindowRecord,
    move: (gone: AbortSignal) => Promise<void>,
  ): Promise<void> {
    const key = sessionKey(coreOf(source.window), session);
    if (sessionsInTransit.has(key) || receiving.has(target.window)) throw new Error("会话正在移窗");
    const watch = watchPages([source, target]);
    sessionsInTransit.add(key);
    receiving.add(target.window);
    try {
      await move(watch.gone);
      appWindows.notifyChanged();
    } finally {
      watch.end();
      receiving.delete(target.window);
      sessionsInTransit.delete(key);
    }
  }

  /** The page closes the tab, reports so, and closes its window when that was all. A page that is gone shows nothing. */
  async function release(
    source: AppWindowRecord,
    tab: WindowTab,
    core: WindowCoreRef,
    gone: AbortSignal,
  ): Promise<void> {
    source.window.send("window:tab-handoff", {
      handoffId: randomUUID(),
      status: "committed",
      tab,
      sourceCore: core,
      existingWindowMove: true,
      ...(core.generation !== undefined && { sourceGeneration: core.generation }),
    });
    if (!(await comesTrue(() => !shows(source, tab), gone)) && !gone.aborted) {
      throw new Error("目标已收到会话，但源标签未移除；请检查是否有新草稿或子会话");
    }
  }

  return { moveHere: answering(moveHere), returnToMain: answering(returnToMain) };
}

/** Pages report what they show as soon as it changes. */
async function comesTrue(isTrue: () => boolean, gone: AbortSignal): Promise<boolean> {
  const deadline = performance.now() + REPORT_LIMIT_MS;
  while (!isTrue() && !gone.aborted && performance.now() < deadline) {
    await new Promise((resolve) => setTimeout(resolve, 20));
  }
  return isTrue();
}

const answering =
  (move: (window: DesktopWindow, given: unknown) => Promise<void>) =>
  async (window: DesktopWindow, given: unknown): Promise<WindowMoveResult> => {
    try {
      await move(window, given);
      return { ok: true };
    } catch (error) {
      return { ok: false, error: (error as Error).message || "移窗失败" };
    }
  };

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
