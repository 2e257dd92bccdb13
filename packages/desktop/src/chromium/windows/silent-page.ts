import type { DesktopWindow, Dialogs, Release } from "../../runtime";
import type { DevToolsSession } from "../../devtools";

const beatMs = 15_000;

/**
 * Notices a page that hangs. The browser leaves that to us while we are attached, and nobody could close the window of
 * such a page. `onSilent` is called again while the silence lasts, but never before it has finished.
 */
export function watchForSilence(page: DevToolsSession, onSilent: () => Promise<void>): Release {
  let waitsForAnswer = false;
  let isHandled = false;

  async function beat(): Promise<void> {
    if (isHandled) return;
    if (waitsForAnswer) {
      isHandled = true;
      await onSilent();
      isHandled = false;
      return;
    }
    waitsForAnswer = true;
    await page.send("Runtime.evaluate", { expression: "undefined" }).catch(() => {});
    waitsForAnswer = false;
  }

  const timer = setInterval(() => void beat(), beatMs).unref();
  return () => clearInterval(timer);
}

export async function mayReloadSilentPage(dialogs: Dialogs, window: DesktopWindow): Promise<boolean> {
  const answer = dialogs.showMessage({
    kind: "warning",
    title: "窗口没有响应",
    text: `“${window.title}”暂时没有响应。可以继续等待，也可以重新加载；重新加载会丢失窗口中还没有保存的内容。`,
    buttons: ["重新加载", "继续等待"],
    defaultButton: 1,
  });
  // Without a program that shows messages there is nobody to ask.
  return answer.then(
    (button) => button === 0,
    () => false,
  );
}
