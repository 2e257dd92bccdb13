import { WindowClosedError, type DesktopRuntime, type DesktopWindow, type Notice } from "@riziro/desktop";
import { shortened } from "./handler";

interface PersonNoticesPorts {
  desktop: Pick<DesktopRuntime, "notices" | "windows">;
  isWanted(): boolean;
  /** The person has one of the full app windows before them. */
  isLookedAt(): boolean;
  showMainWindow(): Promise<DesktopWindow | undefined>;
}

interface PersonNotice extends Notice {
  /** The app windows show it as well, so who looks at one of them needs no notice. */
  isOnScreen?: boolean;
  /** A click brings the main window forward, and this leads to the place there. */
  open?(mainWindow: DesktopWindow): void;
}

type TellPerson = (notice: PersonNotice) => Promise<void>;

/** The host itself tells the person of something. The page that could do it may be closed. */
export function createPersonNotices(ports: PersonNoticesPorts): TellPerson {
  const { desktop, isWanted, isLookedAt, showMainWindow } = ports;
  return async ({ title, body, isOnScreen, open }) => {
    const [speaker] = desktop.windows.all();
    if (!speaker || !isWanted() || (isOnScreen && isLookedAt())) return;
    try {
      const end = await desktop.notices.show(speaker, { title: shortened(title), body: shortened(body) });
      if (end !== "clicked") return;
      const mainWindow = await showMainWindow();
      if (mainWindow) open?.(mainWindow);
    } catch (error) {
      if (!(error instanceof WindowClosedError)) console.error("[通知] 显示桌面通知失败:", error);
    }
  };
}
