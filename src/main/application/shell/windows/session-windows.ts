/**
 * A tab leaves its window for a window of its own. The new page must confirm that it took the tab over, draft
 * included; until then the old window keeps it, and a hand-off that fails stays recoverable until somebody has it.
 */
import { randomUUID } from "node:crypto";
import type { DesktopWindow, Rectangle } from "@riziro/desktop";
import type { WindowTab, WindowTabHandoff } from "@riziro/shared/messages";
import type { AppWindowRecord, AppWindows } from "./app-windows";
import type { OpenAppWindow } from "./open-app-window";
import { sessionKey, type WindowCore } from "./window-core";
import { boundsBeside } from "./window-place";
import { normalizeWindowTab, sameSession } from "./window-tab";

/**
 * Counted from the moment the window has been opened until its page confirms.
 */
const BOOTSTRAP_LIMIT_MS = 30_000;
/**
 * The phase is text from a page, so it is cut to this many characters before it is logged.
 */
const LONGEST_PHASE = 40;

interface SessionWindowsPorts {
  openWindow: OpenAppWindow;
  appWindows: AppWindows;
  coreOf(window: DesktopWindow): WindowCore;
  /** The new window begins with the Core of the one that has opened it. */
  shareCore(source: DesktopWindow, window: DesktopWindow): void;
  /** Keys of the sessions that are on their way between windows, or asked about. */
  sessionsInTransit: Set<string>;
  recordEvent(name: string, fields: Record<string, unknown>): void;
}

/**
 * `ok` means that the hand-off has begun. How it ends comes later, as `window:tab-handoff`.
 */
type OpenAnswer = { ok: true; accepted: true; handoffId: string } | { ok: false; error: string };

interface PendingHandoff {
  handoffId: string;
  source: DesktopWindow;
  target: AppWindowRecord;
  tab: WindowTab;
  core: WindowCore;
  /** How far it has come, for the log. */
  mark(phase: string): void;
  /**
   * Without an argument the hand-off is committed; with one it has failed for that reason. Calls
   * after the first do nothing.
   */
  complete(failure?: string): void;
}

export interface SessionWindows {
  open(source: DesktopWindow, tab: unknown): Promise<OpenAnswer>;
  /** The new page tells how far it has come. */
  reportPhase(window: DesktopWindow, phase: string): void;
  /**
   * Throws while the page cannot prove that it has the tab, and leaves the hand-off pending, so
   * the page may try again until the time limit.
   */
  confirm(window: DesktopWindow, handoffId: unknown): void;
  acknowledge(window: DesktopWindow, handoffId: unknown): void;
  /** Failed hand-offs whose tab nobody has taken back yet. */
  recoverable(): WindowTabHandoff[];
}

export function createSessionWindows(ports: SessionWindowsPorts): SessionWindows {
  const { openWindow, appWindows, coreOf, shareCore, sessionsInTransit, recordEvent } = ports;
  // Keyed by session, so a session has one hand-off at a time, while `recoverable` is keyed by
  // hand-off id. Each key in here is also in `sessionsInTransit`.
  const pending = new Map<string, PendingHandoff>();
  const recoverable = new Map<string, WindowTabHandoff>();

  async function open(source: DesktopWindow, given: unknown): Promise<OpenAnswer> {
    if (!appWindows.recordOf(source)) throw new Error("仅 Riziro 主应用窗口可以创建新窗口");
    const tab = normalizeWindowTab(given);
    if (!tab) return { ok: false, error: "不支持的标签类型" };
    const core = coreOf(source);
    const key = sessionKey(core, tab);

    // This comes before the look at `sessionsInTransit`, which holds the same key: the other way
    // round, a repeated request would be refused instead of getting its `handoffId` again.
    const running = pending.get(key);
    if (running) {
      await running.target.window.focus();
      // Source and whole tab must match, draft included. The same tab with a longer draft is
      // another request, and an ok would lose the new text.
      return running.source === source && JSON.stringify(running.tab) === JSON.stringify(tab)
        ? { ok: true, accepted: true, handoffId: running.handoffId }
        : { ok: false, error: "此会话已有待完成交接，请保留当前草稿" };
    }
    // A key without a pending entry belongs to a move, to a question about the session, or to a
    // hand-off whose window is still being opened.
    if (sessionsInTransit.has(key)) return { ok: false, error: "会话正在移窗" };
    const [owner] = appWindows.showing(tab, source);
    // When the owner cannot be focused, the code goes on and opens a new window.
    if (owner && (await appWindows.focus(owner.id))) {
      return { ok: false, error: "会话已在其他窗口打开，当前草稿已保留" };
    }

    // Taken before the wait for the new window, so a second request in that time is refused. On
    // success the key stays until `complete` removes it.
    sessionsInTransit.add(key);
    try {
      return { ok: true, accepted: true, handoffId: await begin(source, tab, core, key) };
    } catch (error) {
      // Without this, a window that fails to open would block the session for good, since no
      // `complete` exists yet to free the key.
      sessionsInTransit.delete(key);
      throw error;
    }
  }

  async function begin(source: DesktopWindow, tab: WindowTab, core: WindowCore, key: string): Promise<string> {
    const startedAt = performance.now();
    const bounds = (workAreas: readonly Rectangle[]) => boundsBeside(source.state.normalBounds, workAreas);
    const window = await openWindow({ query: "?window=session", bounds });
    shareCore(source, window);
    const handoffId = randomUUID();
    const target = appWindows.register(window, { isPrimary: false, initialTab: tab });
    // While this is set, `confirm` demands the matching id, and the session mover refuses the
    // window as a target.
    target.handoffId = handoffId;
    // Entered ahead of the page's first report. A later report without the session makes `confirm`
    // refuse.
    target.sessions = [{ type: tab.type, sessionId: tab.sessionId }];
    // The time counts from before the window was opened: a start at 1000.0 and a mark at 1250.6
    // log 251 ms.
    const mark = (phase: string) =>
      recordEvent("window.handoff-phase", { handoffId, phase, elapsedMs: Math.round(performance.now() - startedAt) });

    // The one end of a hand-off, reached from the confirmation, the timer, a closed window or a
    // crash, whichever comes first.
    const complete = (failure?: string) => {
      // The id is compared too, because a late event of an old window may find a newer hand-off of
      // the same session under this key.
      if (pending.get(key)?.handoffId !== handoffId) return;
      // Removed before the window is destroyed below, so the "closed" event that follows finds
      // nothing to complete.
      pending.delete(key);
      sessionsInTransit.delete(key);
      clearTimeout(timer);
      delete target.handoffId;
      const handoff: WindowTabHandoff = {
        handoffId,
        status: failure === undefined ? "committed" : "failed",
        tab,
        sourceCore: { targetId: core.targetId, ...(core.coreId !== undefined && { coreId: core.coreId }) },
        ...(failure !== undefined && { error: failure }),
      };
      if (failure === undefined) {
        // The page has its draft by now; a later bootstrap must not bring the old text back.
        target.initialTab = withoutDrafts(tab);
        mark("confirmed");
      } else {
        // The entry keeps the tab with its draft until `acknowledge`, even when there is no window
        // left to tell.
        recoverable.set(handoffId, handoff);
        void window.destroy();
      }
      // What came to nothing goes back; when its old window has closed meanwhile, to the main one.
      const keeper = failure !== undefined && source.isClosed ? appWindows.primary()?.window : source;
      keeper?.send("window:tab-handoff", handoff);
      appWindows.notifyChanged();
    };
    const timer = setTimeout(() => complete("目标窗口初始化超时"), BOOTSTRAP_LIMIT_MS);
    // A hand-off that waits does not keep the process alive by itself.
    timer.unref();
    pending.set(key, { handoffId, source, target, tab, core, mark, complete });
    // Also fires when a confirmed window closes much later, and then changes nothing.
    window.on("closed", () => complete("目标窗口已关闭"));
    window.on("crashed", () => complete("目标窗口渲染进程退出"));
    appWindows.notifyChanged();
    mark("created");
    console.info(`[窗口] 已创建会话窗口: type=${tab.type} session=${tab.sessionId}`);
    return handoffId;
  }

  // A search through the values, since the map is keyed by session and pages know only the
  // hand-off id.
  const pendingOf = (handoffId: string) => [...pending.values()].find((handoff) => handoff.handoffId === handoffId);

  return {
    open,
    reportPhase(window, phase) {
      const handoffId = appWindows.recordOf(window)?.handoffId;
      // A window without a running hand-off is passed over in silence.
      if (handoffId) pendingOf(handoffId)?.mark(String(phase).slice(0, LONGEST_PHASE));
    },
    confirm(window, handoffId) {
      const record = appWindows.recordOf(window);
      if (!record) throw new Error("仅 Riziro 主应用窗口可以确认引导");
      if (!record.handoffId) {
        // A window with no hand-off, or one that has ended, may confirm only without an id. An id
        // here belongs to a hand-off that is over.
        if (handoffId !== undefined && handoffId !== null) throw new Error("窗口交接已结束");
        record.bootstrapReady = true;
        return;
      }
      if (handoffId !== record.handoffId) throw new Error("窗口交接标识不匹配");
      if (!coreOf(window).isSettled) throw new Error("目标 Core 尚未就绪");
      const { initialTab } = record;
      // The page's own report has to contain the tab's session; knowing the id is not enough.
      if (!initialTab || !record.sessions.some((session) => sameSession(session, initialTab))) {
        throw new Error("目标会话尚未注册");
      }
      // Set before `complete`, so the change it announces already shows the window as ready.
      record.bootstrapReady = true;
      pendingOf(record.handoffId)?.complete();
    },
    acknowledge(window, handoffId) {
      if (!appWindows.recordOf(window)) throw new Error("仅完整应用窗口可以确认恢复");
      const handoff = typeof handoffId === "string" ? recoverable.get(handoffId) : undefined;
      if (!handoff) throw new Error("不存在可恢复的失败交接");
      const core = coreOf(window);
      // The window must work with the Core the tab came from. Otherwise the entry stays, and a
      // matching window can still take it.
      if (
        !core.isSettled ||
        core.targetId !== handoff.sourceCore.targetId ||
        core.coreId !== handoff.sourceCore.coreId
      ) {
        throw new Error("恢复窗口 Core 不匹配或尚未就绪");
      }
      recoverable.delete(handoff.handoffId);
    },
    recoverable: () => [...recoverable.values()],
  };
}

/**
 * Gives a copy and leaves the given tab as it is, so the hand-off message built from it still has
 * the draft.
 */
export function withoutDrafts(tab: WindowTab): WindowTab {
  const { draft: _draft, draftHtml: _draftHtml, ...rest } = tab;
  return rest;
}
