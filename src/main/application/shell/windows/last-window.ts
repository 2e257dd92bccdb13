import type { DesktopRuntime, DesktopWindow } from "@riziro/desktop";

interface LastWindowPorts {
  desktop: Pick<DesktopRuntime, "dialogs" | "whyUnavailable">;
  isQuitting(): boolean;
}

export interface LastWindow {
  follow(window: DesktopWindow): void;
  /** `ask` resolves with whether the application may end. */
  asks(ask: (window: DesktopWindow) => Promise<boolean>): void;
}

/** With its last window Riziro ends, and with Riziro all that it is doing. */
export function createLastWindow({ desktop, isQuitting }: LastWindowPorts): LastWindow {
  const open = new Set<DesktopWindow>();
  let ask = async (_: DesktopWindow): Promise<boolean> => true;

  async function mayClose(window: DesktopWindow): Promise<boolean> {
    if (isQuitting() || open.size > 1) return true;
    // Where nobody can be asked, the window must close all the same.
    if (desktop.whyUnavailable("file-dialogs")) return true;
    return ask(window);
  }

  return {
    follow(window) {
      open.add(window);
      window.on("closed", () => open.delete(window));
      window.on("close-requested", async (request) => {
        if (!(await mayClose(window))) request.prevent();
      });
    },
    asks: (question) => void (ask = question),
  };
}
