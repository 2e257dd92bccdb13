import type { DesktopWindow, Notice, NoticeEnd, Notices } from "../runtime";
import { createBusNotices } from "../system/linux/notices";
import type { PageTarget } from "./browser/page-arrivals";

/** Through the desktop's own service where the host can reach it, else through the browser. */
export function createNotices(targetOf: (window: DesktopWindow) => PageTarget): Notices {
  const bus = process.platform === "linux" && process.env["DBUS_SESSION_BUS_ADDRESS"] ? createBusNotices() : undefined;
  return {
    async show(window, notice, withdrawn) {
      const end = await bus
        ?.show(notice, withdrawn)
        .catch((error: unknown) => console.warn("[通知] 桌面的通知服务不可用:", error));
      return end ?? showInPage(targetOf(window), notice, withdrawn);
    },
  };
}

/** A click is heard only for as long as the page lives that has shown the notice. */
async function showInPage(
  { browser, sessionId }: PageTarget,
  { title, body }: Notice,
  withdrawn?: AbortSignal,
): Promise<NoticeEnd> {
  const name = JSON.stringify(`riziro-notice-${crypto.randomUUID()}`);
  const page = browser.pipe.session(sessionId);
  withdrawn?.addEventListener("abort", () => {
    page.send("Runtime.evaluate", { expression: `globalThis[${name}]?.close()` }).catch(() => {}); // the page has gone
  });
  const expression = `new Promise((resolve) => {
    const notice = new Notification(${JSON.stringify(title)}, ${JSON.stringify({ body, silent: true })});
    globalThis[${name}] = notice;
    notice.onclick = () => (resolve("clicked"), notice.close());
    notice.onclose = notice.onerror = () => (delete globalThis[${name}], resolve("closed"));
  })`;
  const answer = await page
    .send("Runtime.evaluate", { expression, awaitPromise: true, returnByValue: true })
    .catch(() => undefined);
  return answer?.result.value === "clicked" ? "clicked" : "closed";
}
