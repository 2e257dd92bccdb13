import type { Protocol } from "devtools-protocol";
import type { Rectangle } from "../../runtime";
import type { DevToolsSession } from "../../devtools";

/** The part of each display that is free for windows, the primary one first. Only a page can see them. */
export async function readWorkAreas(page: DevToolsSession): Promise<Rectangle[]> {
  // Browsers before version 141 tell only a page's own display, and only to the page.
  const screens = await page.send("Emulation.getScreenInfos").catch(() => undefined);
  return screens ? allOf(screens) : [await ownOf(page)];
}

function allOf({ screenInfos }: Protocol.Emulation.GetScreenInfosResponse): Rectangle[] {
  return screenInfos
    .toSorted((one, other) => Number(other.isPrimary) - Number(one.isPrimary))
    .map(({ availLeft, availTop, availWidth, availHeight }) => ({
      x: availLeft,
      y: availTop,
      width: availWidth,
      height: availHeight,
    }));
}

async function ownOf(page: DevToolsSession): Promise<Rectangle> {
  const expression =
    "({ x: screen.availLeft, y: screen.availTop, width: screen.availWidth, height: screen.availHeight })";
  const { result } = await page.send("Runtime.evaluate", { expression, returnByValue: true });
  return result.value as Rectangle;
}
