import type { DesktopRuntime, DesktopWindow } from "@riziro/desktop";

interface LastWindowPorts {
  desktop: Pick<DesktopRuntime, "dialogs" | "whyUnavailable">;
  isQuitting(): boolean;
}

export interface LastWindow {
  follow(window: DesktopWindow): void;
  /** `ask` resolves with whether the application may end. */
  asks(ask: Ask): void;
  /** The same question for any other window, and for what goes with it alone. */
  asksForOthers(ask: Ask): void;
}

type Ask = (window: DesktopWindow) => Promise<boolean>;
const always: Ask = async () => true;

/** With its last window Riziro ends, and with Riziro all that it is doing. */
export function createLastWindow({ desktop, isQuitting }: LastWindowPorts): LastWindow {
  const open = new Set<DesktopWindow>();
  let [ask, askForOther] = [always, always];

  async function mayClose(window: DesktopWindow): Promise<boolean> {
    if (isQuitting()) return true;
    // Where nobody can be asked, the window must close all the same.
    if (desktop.whyUnavailable("file-dialogs")) return true;
    return open.size > 1 ? askForOther(window) : ask(window);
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
    asksForOthers: (question) => void (askForOther = question),
  };
}
