import type { DesktopRuntime, DesktopWindow } from "@riziro/desktop";

const MOST_NAMED = 3;

export interface LastWindowPorts {
  desktop: Pick<DesktopRuntime, "dialogs" | "whyUnavailable">;
  platform: NodeJS.Platform;
  isQuitting(): boolean;
}

export interface LastWindow {
  follow(window: DesktopWindow): void;
  /** Titles of the sessions whose agents would stop with the application. */
  asksAbout(agentsAtWork: () => readonly string[]): void;
}

/** With its last window Riziro ends, and with Riziro the work of all agents. */
export function createLastWindow({ desktop, platform, isQuitting }: LastWindowPorts): LastWindow {
  const open = new Set<DesktopWindow>();
  let agentsAtWork: () => readonly string[] = () => [];

  async function mayClose(window: DesktopWindow): Promise<boolean> {
    if (isQuitting() || open.size > 1) return true;
    if (platform === "darwin") {
      // No browser hides a window. In the Dock it is out of the way, and a click brings it back.
      await window.setFullScreen(false);
      await window.minimize();
      return false;
    }
    const titles = agentsAtWork();
    // Where nobody can be asked, the window must close all the same.
    if (titles.length === 0 || desktop.whyUnavailable("file-dialogs")) return true;
    const named = titles.slice(0, MOST_NAMED).map((title) => `「${title}」`);
    const answer = await desktop.dialogs.showMessage({
      window,
      kind: "warning",
      title: `${titles.length} 个 Agent 还在工作`,
      text: `关闭最后一个窗口会退出 Riziro，${named.join("、")}${titles.length > MOST_NAMED ? "等" : ""}会停下来。已经完成的部分会保留。`,
      buttons: ["停止并退出", "继续工作"],
      defaultButton: 1,
    });
    return answer === 0;
  }

  return {
    follow(window) {
      open.add(window);
      window.on("closed", () => open.delete(window));
      window.on("close-requested", async (request) => {
        if (!(await mayClose(window))) request.prevent();
      });
    },
    asksAbout: (titles) => void (agentsAtWork = titles),
  };
}
