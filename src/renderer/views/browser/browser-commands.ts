/*
 * Binds the desktop calls for a page to its session and tab ids, so that views need not name the
 * page again. Two helpers shape what comes back: checked turns an error inside a result into a
 * rejection, and tell turns a rejection into a toast. What goes through tell therefore resolves
 * even after a failure, and a caller cannot learn from it whether the work was done.
 */
import type { BrowserDialogAnswer, BrowserPanelResult, BrowserTabRef } from "@riziro/shared/messages";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { toast } from "../../lib/toast";

export type BrowserCommands = ReturnType<typeof browserCommands>;

/** What the person can do with a page. Each one says itself what has not worked, unless it says otherwise. */
export function browserCommands(page: BrowserTabRef) {
  const { sessionId, tabId } = page;

  async function tell(failure: string, work: Promise<unknown>): Promise<void> {
    try {
      await work;
    } catch (error) {
      toast.error(failure, { description: failureText(error) });
    }
  }
  // These calls can resolve and still carry an error. Without the throw such a failure would pass
  // for success.
  async function checked(work: Promise<BrowserPanelResult>): Promise<void> {
    const { error } = await work;
    if (error) throw new Error(error);
  }

  return {
    back: () => tell("没能后退", desktopAPI.goBackAgentBrowser(sessionId, tabId)),
    forward: () => tell("没能前进", desktopAPI.goForwardAgentBrowser(sessionId, tabId)),
    reload: () => tell("没能刷新", desktopAPI.reloadAgentBrowser(sessionId, tabId)),
    stop: () => tell("没能停止加载", desktopAPI.stopBrowserPage(page)),
    /** Takes long, so whoever starts it shows that, and what has not worked. */
    translate: () => checked(desktopAPI.translateAgentBrowser(page)),
    // Needs both helpers, in this order: checked finds the error in the result, and tell shows it.
    paste: () => tell("没能粘贴", checked(desktopAPI.pasteAgentBrowserClipboard(page))),
    zoom: (zoomFactor: number) => tell("没能缩放", desktopAPI.setAgentBrowserZoom({ ...page, zoomFactor })),
    openInSystem: () => tell("没能在 Riziro 之外打开", desktopAPI.openBrowserInSystemBrowser(page)),
    openOnline: () => tell("没能联网打开", desktopAPI.openBrowserFileOnline(page)),
    saveLink: (url: string) => tell("没能保存链接", desktopAPI.saveBrowserLink({ ...page, url })),
    copy: (text: string) => tell("没能复制", navigator.clipboard.writeText(text)),
    // With next false a search begins for a new query; with next true it steps on from the current
    // match.
    find: (query: string, next: boolean, forward: boolean, matchCase: boolean) =>
      tell("没能查找", desktopAPI.findBrowserPage({ ...page, query, next, forward, matchCase })),
    endFind: () => tell("没能结束查找", desktopAPI.clearBrowserFind(page)),
    respond: (answer: Omit<BrowserDialogAnswer, keyof BrowserTabRef>) =>
      tell("没能回应网页", desktopAPI.respondBrowserDialog({ ...page, ...answer })),
  };
}
