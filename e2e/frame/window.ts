import type { Page } from "playwright-core";

interface WindowPlace {
  left: number;
  top: number;
  width: number;
  height: number;
  windowState: "normal" | "minimized" | "maximized" | "fullscreen";
}

/** Place and state of the window around a page, as its user sees it. */
export const windowPlaceOf = (page: Page): Promise<WindowPlace> =>
  withWindow(page, async (session, windowId) => {
    const { bounds } = await session.send("Browser.getWindowBounds", { windowId });
    return bounds as WindowPlace;
  });

/** Does with the window what its user does with the pointer. */
export const placeWindow = (page: Page, bounds: Partial<WindowPlace>): Promise<void> =>
  withWindow(page, async (session, windowId) => {
    await session.send("Browser.setWindowBounds", { windowId, bounds });
  });

type DevToolsSession = Awaited<ReturnType<ReturnType<Page["context"]>["newCDPSession"]>>;

async function withWindow<Result>(
  page: Page,
  work: (session: DevToolsSession, windowId: number) => Promise<Result>,
): Promise<Result> {
  const session = await page.context().newCDPSession(page);
  try {
    const { windowId } = await session.send("Browser.getWindowForTarget");
    return await work(session, windowId);
  } finally {
    await session.detach();
  }
}
