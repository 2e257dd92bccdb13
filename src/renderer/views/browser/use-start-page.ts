import type { BrowserStartPage, BrowserTabState } from "@riziro/shared/messages";
import { useCallback } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { toast } from "../../lib/toast";
import { useHostData } from "../../lib/use-host-data";

/** Bookmarks and recent pages, which all pages share. Read again whenever the page has another address or title. */
export function useStartPage({ url, title }: Pick<BrowserTabState, "url" | "title">) {
  // A new address or title is a reason to read anew: the visit is in the history then.
  // eslint-disable-next-line react-hooks/exhaustive-deps
  const load = useCallback(() => desktopAPI.getBrowserStartPage(), [url, title]);
  const { value, show } = useHostData("起始页", load, desktopAPI.getBrowserStartPage);

  async function change(failure: string, work: () => Promise<BrowserStartPage>): Promise<void> {
    try {
      show(await work());
    } catch (error) {
      toast.error(failure, { description: failureText(error) });
    }
  }
  return {
    bookmarks: value?.bookmarks ?? [],
    recentHistory: value?.recentHistory ?? [],
    isRead: value !== null,
    add: (title: string, url: string) => void change("没能收藏", () => desktopAPI.addBrowserBookmark({ title, url })),
    remove: (id: string) => void change("没能删除书签", () => desktopAPI.removeBrowserBookmark(id)),
    clearHistory: () =>
      void change("没能清空", async () => {
        await desktopAPI.clearBrowserHistory();
        return desktopAPI.getBrowserStartPage();
      }),
  };
}
