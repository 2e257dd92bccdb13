import { WindowClosedError, type DesktopRuntime, type DesktopWindow } from "@riziro/desktop";
import { shortened } from "./handler";

interface PersonNoticesPorts {
  desktop: Pick<DesktopRuntime, "notices" | "windows">;
  isWanted(): boolean;
  /** The window that speaks for all of Riziro. */
  window(): DesktopWindow | undefined;
}

/** The host itself tells the person of something, when they look at none of its windows. */
export function createPersonNotices({ desktop, isWanted, window }: PersonNoticesPorts) {
  return async (title: string, body: string): Promise<void> => {
    const speaker = window();
    if (!speaker || !isWanted() || desktop.windows.all().some(({ isFocused }) => isFocused)) return;
    try {
      if ((await desktop.notices.show(speaker, { title: shortened(title), body: shortened(body) })) !== "clicked")
        return;
      await speaker.focus();
    } catch (error) {
      if (!(error instanceof WindowClosedError)) console.error("[通知] 显示桌面通知失败:", error);
    }
  };
}
