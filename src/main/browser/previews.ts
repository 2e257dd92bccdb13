/** Local files in the tabs of a session's browser. */
import { basename } from "node:path";
import type { BrowserFileRequest, BrowserPreviewTheme } from "@riziro/shared/messages";
import { OperationAbortedError, pause } from "./page/limits";
import type { LivePage } from "./page/live-page";
import type { SessionBrowser } from "./sessions/session-browser";
import type { BrowserTab } from "./sessions/tab";

export interface BrowserPreviewPorts {
  /** The real path of a file that the session may read. Throws a sentence for agent and person otherwise. */
  locateFile(request: Omit<BrowserFileRequest, "tabId">): Promise<string>;
  /** Where the browser finds a file, with a page around it in these colours when it is no web page. */
  addressOfFile(path: string, mode: "light" | "dark"): Promise<string>;
  isDarkThemeActive(): Promise<boolean>;
}

export type BrowserPreviews = ReturnType<typeof createBrowserPreviews>;

const DRAW_LIMIT_MS = 4000;

const isWebPage = (path: string) => /\.html?$/i.test(path);
const hasOwnPage = (path: string) => isWebPage(path) || /\.pdf$/i.test(path);

/** The page around a file reads that only after it has loaded itself. */
async function drawn(page: LivePage, signal: AbortSignal): Promise<void> {
  const inPage = page.visit(page.mainFrame, signal);
  for (const begun = Date.now(); Date.now() - begun < DRAW_LIMIT_MS; await pause(50, signal)) {
    if (await inPage("holds", { kind: "selector", value: "body[data-drawn]" })) return;
  }
}

export function createBrowserPreviews(ports: BrowserPreviewPorts) {
  /** What each tab shows, and in which colours. */
  const shown = new WeakMap<BrowserTab, { path: string; mode: "light" | "dark" }>();
  let theme: BrowserPreviewTheme | undefined;
  const currentMode = async () => theme?.mode ?? ((await ports.isDarkThemeActive()) ? "dark" : "light");

  async function load(tab: BrowserTab, path: string, agentSignal?: AbortSignal): Promise<void> {
    const mode = await currentMode();
    const address = await ports.addressOfFile(path, mode);
    const show = async (page: LivePage, signal?: AbortSignal) => {
      await tab.load(page, address, signal);
      shown.set(tab, { path, mode });
      await tab.loaded(signal);
      if (signal && !hasOwnPage(path)) await drawn(page, signal);
    };
    await (agentSignal ? tab.runForAgent(show, agentSignal) : tab.run(show));
  }

  return {
    async open(session: SessionBrowser, request: BrowserFileRequest, agentSignal?: AbortSignal): Promise<BrowserTab> {
      const path = await ports.locateFile(request);
      const tab = request.tabId
        ? session.shownTab(request.tabId)
        : session.addTab({ openedByAgent: agentSignal !== undefined });
      if (agentSignal) session.giveToAgent(tab);
      else session.show(tab);
      try {
        await load(tab, path, agentSignal);
        session.trace(tab, "navigate", `预览本地文件 ${basename(path)}`);
      } catch (error) {
        if (error instanceof OperationAbortedError) {
          session.trace(tab, "navigate", "本地预览已停止，结果未知", "unknown");
        } else session.trace(tab, "navigate", "本地预览加载失败", "failed");
        throw error;
      }
      return tab;
    },

    /** How many tabs were loaded anew in the colours that the window has now. */
    async refresh(sessions: Iterable<SessionBrowser>, next: BrowserPreviewTheme): Promise<number> {
      theme = next;
      let count = 0;
      for (const session of sessions) {
        for (const tab of session.tabs.values()) {
          const file = shown.get(tab);
          if (
            !file ||
            tab.state.localFile?.name !== basename(file.path) ||
            isWebPage(file.path) ||
            file.mode === next.mode
          )
            continue;
          try {
            await load(tab, file.path);
            count += 1;
          } catch (error) {
            const reason = error instanceof Error && error.message ? error.message : "未知错误";
            session.trace(tab, "navigate", `按新主题重载预览失败：${reason}`, "failed");
          }
        }
      }
      return count;
    },
  };
}
