import type { SystemServices, WebPage } from "@riziro/desktop";
import type { BrowserTab } from "./sessions/tab";

const PRESSED_MS = 3000;

/** A mail address in a page is for the person's own mail program. Each press of theirs opens it once at most. */
export function followMailLinks(
  tab: Pick<BrowserTab, "isOperated">,
  page: WebPage,
  { openExternal }: Pick<SystemServices, "openExternal">,
): void {
  let openedFor = -Infinity;
  page.onEvent(({ name, payload }) => {
    if (name !== "Page.frameRequestedNavigation" || !/^mailto:/i.test(payload.url)) return;
    const { usedAt } = page;
    if (tab.isOperated || usedAt <= openedFor || performance.now() - usedAt > PRESSED_MS) return;
    openedFor = usedAt;
    openExternal(payload.url).catch((error: unknown) => console.warn("[受管浏览器] 没能打开邮件链接:", error));
  });
}
