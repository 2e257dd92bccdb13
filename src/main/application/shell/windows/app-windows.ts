/**
 * The full app windows: the primary main window and the session windows beside it. Who needs to know which windows
 * exist, which one is primary and which sessions each shows asks this registry.
 */
import { randomUUID } from "node:crypto";
import type { DesktopWindow } from "@riziro/desktop";
import type { AppWindowSummary, WindowSessionRef, WindowTab } from "@riziro/shared/messages";
import { normalizeWindowSessions, sameSession } from "./window-tab";

const PRIMARY_WINDOW_ID = "main";

export interface AppWindowRecord {
  /** Never changes, also when the window becomes the primary one. */
  readonly id: string;
  readonly window: DesktopWindow;
  isPrimary: boolean;
  /** The tab that a session window was opened with. */
  initialTab: WindowTab | null;
  /** The sessions whose tabs the window shows, as its page last reported them. */
  sessions: WindowSessionRef[];
  /** Set while the window waits for its page to take over a tab. */
  handoffId?: string;
  bootstrapReady: boolean;
  /** The window's page has loaded once; when it loads again, it starts anew. */
  hasLoaded: boolean;
}

interface AppWindowsPorts {
  isQuitting(): boolean;
  /** Another window, or none, became the primary one. */
  onPrimaryChanged(window: DesktopWindow | undefined): void;
}

export interface AppWindows {
  register(window: DesktopWindow, options: { isPrimary: boolean; initialTab?: WindowTab }): AppWindowRecord;
  recordOf(window: DesktopWindow): AppWindowRecord | undefined;
  primary(): AppWindowRecord | undefined;
  all(): readonly AppWindowRecord[];
  summaries(): AppWindowSummary[];
  showing(session: WindowSessionRef, except?: DesktopWindow): AppWindowRecord[];
  reportSessions(window: DesktopWindow, sessions: unknown): void;
  focus(id: string): Promise<boolean>;
  notifyChanged(): void;
  /** Windows have come or gone, or show other sessions. */
  onChanged(listener: () => void): void;
}

export function createAppWindows({ isQuitting, onPrimaryChanged }: AppWindowsPorts): AppWindows {
  const records = new Map<DesktopWindow, AppWindowRecord>();
  const listeners: (() => void)[] = [];

  const summaries = () =>
    [...records.values()].map((record): AppWindowSummary => ({
      id: record.id,
      isPrimary: record.isPrimary,
      title: record.window.title,
      isMinimized: record.window.state.isMinimized,
      sessions: record.sessions,
    }));
  const notifyChanged = () => {
    const list = summaries();
    for (const { window } of records.values()) window.send("window:app-windows-changed", list);
    for (const listener of listeners) listener();
  };

  function forget(record: AppWindowRecord): void {
    records.delete(record.window);
    if (record.isPrimary) {
      const successor = isQuitting() ? undefined : pickNextPrimary([...records.values()]);
      if (successor) successor.isPrimary = true;
      onPrimaryChanged(successor?.window);
    }
    notifyChanged();
  }

  return {
    register(window, { isPrimary, initialTab }) {
      const record: AppWindowRecord = {
        id: isPrimary ? PRIMARY_WINDOW_ID : randomUUID(),
        window,
        isPrimary,
        initialTab: initialTab ?? null,
        sessions: [],
        bootstrapReady: false,
        hasLoaded: false,
      };
      records.set(window, record);
      window.on("closed", () => forget(record));
      window.on("loaded", () => (record.hasLoaded = true));
      window.on("title-changed", notifyChanged);
      let { isMinimized } = window.state;
      window.on("changed", (state) => {
        if (state.isMinimized === isMinimized) return;
        ({ isMinimized } = state);
        notifyChanged();
      });
      if (isPrimary) onPrimaryChanged(window);
      notifyChanged();
      return record;
    },
    recordOf: (window) => records.get(window),
    primary: () => [...records.values()].find((record) => record.isPrimary),
    all: () => [...records.values()],
    summaries,
    showing: (session, except) =>
      [...records.values()].filter(
        (record) => record.window !== except && record.sessions.some((shown) => sameSession(shown, session)),
      ),
    reportSessions(window, reported) {
      const record = records.get(window);
      if (!record) throw new Error("仅 Riziro 主应用窗口可以上报会话");
      record.sessions = normalizeWindowSessions(reported);
      const { initialTab } = record;
      if (!record.handoffId && initialTab && !record.sessions.some((shown) => sameSession(shown, initialTab))) {
        record.initialTab = null;
      }
      notifyChanged();
    },
    async focus(id) {
      const record = [...records.values()].find((candidate) => candidate.id === id);
      if (!record) return false;
      await record.window.focus();
      return true;
    },
    notifyChanged,
    onChanged: (listener) => void listeners.push(listener),
  };
}

/** Who takes over from a closing primary window: best a window on screen whose page is complete. */
function pickNextPrimary(records: readonly AppWindowRecord[]): AppWindowRecord | undefined {
  const candidates = records.filter((record) => !record.handoffId && !record.window.isClosed);
  const isVisible = (record: AppWindowRecord) => !record.window.state.isMinimized;
  return (
    candidates.find((record) => isVisible(record) && record.bootstrapReady) ??
    candidates.find(isVisible) ??
    candidates.find((record) => record.bootstrapReady) ??
    candidates[0]
  );
}
