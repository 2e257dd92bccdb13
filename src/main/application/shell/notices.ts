import { WindowClosedError, type DesktopRuntime, type DesktopWindow, type Notice } from "@riziro/desktop";

const LONGEST_BODY = 200;

/** A window tells the person of something while they work elsewhere. A click on the notice brings them back to it. */
export function registerNoticeHandler({ messages, notices }: Pick<DesktopRuntime, "messages" | "notices">): void {
  const shown = new Map<string, AbortController>();

  async function show(window: DesktopWindow, notice: Notice, sessionId: string | undefined): Promise<void> {
    try {
      const withdrawal = (sessionId && shown.get(sessionId)) || new AbortController();
      if (sessionId) shown.set(sessionId, withdrawal);
      if ((await notices.show(window, notice, withdrawal.signal)) !== "clicked") return;
      window.send("desktop-notification:clicked", sessionId);
      await window.focus();
    } catch (error) {
      if (!(error instanceof WindowClosedError)) console.error("[通知] 显示桌面通知失败:", error);
    }
  }

  messages.handle("desktop-notification:withdraw", (_, sessionId) => {
    shown.get(sessionId)?.abort();
    shown.delete(sessionId);
  });
  messages.handle("desktop-notification:show", ({ window }, { title, body, sessionId }) => {
    if (typeof title !== "string" || typeof body !== "string") throw new Error("通知内容无效");
    void show(
      window,
      { title: sendable(title), body: sendable(body) },
      typeof sessionId === "string" ? sessionId : undefined,
    );
  });
}

/** The desktop's bus takes neither half a character nor a zero. */
const sendable = (text: string) => text.slice(0, LONGEST_BODY).toWellFormed().replaceAll("\0", "");

interface PersonNoticesPorts {
  desktop: Pick<DesktopRuntime, "notices" | "windows">;
  isWanted(): boolean;
  /** The person has a full app window before them that works with this target. */
  isLookedAt(targetId: string): boolean;
  showMainWindow(): Promise<DesktopWindow | undefined>;
}

interface PersonNotice extends Notice {
  /** The app windows that work with this target show it as well, so who looks at one of them needs no notice. */
  shownWith?: string;
  /** A click brings the main window forward, and this leads to the place there. */
  open?(mainWindow: DesktopWindow): void;
}

type TellPerson = (notice: PersonNotice) => Promise<void>;

/** The host itself tells the person of something. The page that could do it may be closed. */
export function createPersonNotices(ports: PersonNoticesPorts): TellPerson {
  const { desktop, isWanted, isLookedAt, showMainWindow } = ports;
  return async ({ title, body, shownWith, open }) => {
    const [speaker] = desktop.windows.all();
    if (!speaker || !isWanted() || (shownWith && isLookedAt(shownWith))) return;
    try {
      const end = await desktop.notices.show(speaker, { title: sendable(title), body: sendable(body) });
      if (end !== "clicked") return;
      const mainWindow = await showMainWindow();
      if (mainWindow) open?.(mainWindow);
    } catch (error) {
      if (!(error instanceof WindowClosedError)) console.error("[通知] 显示桌面通知失败:", error);
    }
  };
}
