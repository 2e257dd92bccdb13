/** Local files in the tabs of a session's browser. */
import { basename } from "node:path";
import { isDeepStrictEqual } from "node:util";
import type { DesktopWindow } from "@riziro/desktop";
import { messageOf } from "@riziro/shared";
import type { BrowserFileRequest, BrowserPreviewTheme } from "@riziro/shared/messages";
import { OperationAbortedError, pause } from "./page/limits";
import type { LivePage } from "./page/live-page";
import type { SessionBrowser } from "./sessions/session-browser";
import type { BrowserTab } from "./sessions/tab";

export interface BrowserPreviewPorts {
  /** The real path of a file that the session may read. Throws a sentence for agent and person otherwise. */
  locateFile(request: Omit<BrowserFileRequest, "tabId">): Promise<string>;
  /**
   * Where the browser finds a file, with a page around it in these colours when it is no web page. A web page may also be
   * let out to the web, and then reads nothing beside it.
   */
  addressOfFile(path: string, appearance: BrowserPreviewTheme & { isOnline?: boolean }): Promise<string>;
  /** The words of a document, as models get them everywhere. Throws for what has none. */
  wordsOfFile(path: string): Promise<string>;
  isDarkThemeActive(): Promise<boolean>;
  /** With the application that the system has for it. */
  openFile(path: string): Promise<unknown>;
}

/** Large documents take long on a slow machine, and an agent has nothing to see before. */
const DRAW_LIMIT_MS = 15_000;
/** The viewer holds something, and nothing in it still loads; or it says why it cannot. */
const DRAWN = "#viewer main:has(*):not(:has([aria-busy=true], [aria-label=正在加载])), #viewer > [role=alert]";

const isWebPage = (path: string) => /\.html?$/i.test(path);

/** The page around a file reads that only after it has loaded itself. */
async function drawn(page: LivePage, signal: AbortSignal): Promise<void> {
  const inPage = page.visit(page.mainFrame, signal);
  for (const begun = performance.now(); performance.now() - begun < DRAW_LIMIT_MS; await pause(50, signal)) {
    if (await inPage("holds", { kind: "selector", value: DRAWN })) return;
  }
}

export function createBrowserPreviews(ports: BrowserPreviewPorts) {
  /** What each tab shows, and in which colours. */
  const shown = new WeakMap<BrowserTab, { path: string; theme: BrowserPreviewTheme }>();
  const fileIn = (tab: BrowserTab) => {
    const file = shown.get(tab);
    return file && tab.state.localFile?.name === basename(file.path) ? file : undefined;
  };
  /** A file with a page of ours around it. */
  const framedIn = (tab: BrowserTab) => {
    const file = fileIn(tab);
    return file && !isWebPage(file.path) ? file : undefined;
  };
  let current: BrowserPreviewTheme | undefined;

  interface LoadOptions {
    agentSignal?: AbortSignal | undefined;
    isOnline?: boolean | undefined;
  }
  async function load(
    tab: BrowserTab,
    path: string,
    { agentSignal, isOnline = false }: LoadOptions = {},
  ): Promise<void> {
    const theme = current ?? { mode: (await ports.isDarkThemeActive()) ? "dark" : "light" };
    const address = await ports.addressOfFile(path, { ...theme, isOnline });
    const show = async (page: LivePage, signal?: AbortSignal) => {
      await tab.load(page, address, signal);
      shown.set(tab, { path, theme });
      await tab.loaded(signal);
      if (signal && !isWebPage(path)) await drawn(page, signal);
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
      // A browser that has to start first takes seconds, in which the tab would look like an empty one.
      if (!tab.state.url) tab.change({ title: basename(path), loading: true });
      try {
        await load(tab, path, { agentSignal, isOnline: request.isOnline });
        session.trace(tab, "navigate", `预览本地文件 ${basename(path)}`);
      } catch (error) {
        if (!tab.state.url) tab.change({ loading: false });
        if (error instanceof OperationAbortedError) {
          session.trace(tab, "navigate", "本地预览已停止，结果未知", "unknown");
        } else session.trace(tab, "navigate", "本地预览加载失败", "failed");
        throw error;
      }
      return tab;
    },

    /**
     * The person lets the web page that the tab shows reach the web. It gets another tab: to what it was before, with the
     * files beside it, no way leads back.
     */
    async openOnline(session: SessionBrowser, tab: BrowserTab): Promise<void> {
      const file = fileIn(tab);
      if (!file) throw new Error("这个页面不是本地文件。");
      await this.open(session, { sessionId: session.sessionId, filePath: file.path, isOnline: true });
      session.closeTab(tab.tabId);
    },

    showsFile: (tab: BrowserTab) => framedIn(tab) !== undefined,

    /** All that stands in the file which the tab shows: its page draws only a part. Undefined where that is no text. */
    async wordsIn(tab: BrowserTab): Promise<string | undefined> {
      const file = framedIn(tab);
      return file && (await ports.wordsOfFile(file.path).catch(() => undefined));
    },

    async openOutside(session: SessionBrowser, tab: BrowserTab): Promise<void> {
      const file = fileIn(tab);
      if (!file) return session.trace(tab, "navigate", "已忽略非本地预览的打开请求", "failed");
      try {
        await ports.openFile(file.path);
      } catch (error) {
        const reason = messageOf(error);
        session.trace(tab, "navigate", `用默认应用打开失败：${reason}`, "failed");
        throw error;
      }
      session.trace(tab, "navigate", `已用默认应用打开 ${basename(file.path)}`);
    },

    /** What the person selects in a file stands in the composer until something else is selected. */
    quote(session: SessionBrowser, tab: BrowserTab, text: string | undefined, window: DesktopWindow | undefined): void {
      const file = framedIn(tab);
      if (!file) return session.trace(tab, "navigate", "已忽略非本地预览的划词回投", "failed");
      if (text === undefined) return session.trace(tab, "navigate", "已忽略畸形的划词回投", "failed");
      // An agent's click may select a word.
      if (!window || tab.isOperated) return;
      const fileName = basename(file.path);
      const selection = { sessionId: session.sessionId, text, filePath: file.path, fileName };
      window.send("agent:browser-local-file-selection", selection);
      const summary = text ? `已引用 ${fileName} 中选中的 ${text.length} 字` : `已清空 ${fileName} 的划词引用`;
      session.trace(tab, "navigate", summary);
    },

    /** How many tabs were loaded anew in the colours that the window has now. */
    async refresh(sessions: Iterable<SessionBrowser>, next: BrowserPreviewTheme): Promise<number> {
      current = next;
      let count = 0;
      for (const session of sessions) {
        for (const tab of session.tabs.values()) {
          const file = framedIn(tab);
          if (!file || isDeepStrictEqual(file.theme, next)) continue;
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
