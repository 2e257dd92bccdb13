import type { Windows } from "../../runtime";
import type { PageTarget } from "../browser/page-arrivals";

/** Pixels of the screen for each of a page's, as the window sees it in which somebody works; 1 without a window. */
export async function readScreenDensity(
  windows: Windows,
  targetOf: (window: ReturnType<Windows["all"]>[number]) => PageTarget,
): Promise<number> {
  const all = windows.all();
  const window = all.find(({ isFocused }) => isFocused) ?? all[0];
  if (!window) return 1;
  const { browser, sessionId } = targetOf(window);
  const { result } = await browser.pipe
    .session(sessionId)
    .send("Runtime.evaluate", { expression: "devicePixelRatio", returnByValue: true });
  return Number(result.value) || 1;
}
