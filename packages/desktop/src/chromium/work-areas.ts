import type { Rectangle } from "../runtime";
import type { DevToolsSession } from "./devtools-pipe";

/** The part of each display that is free for windows, the primary one first. Only a page can see them. */
export async function readWorkAreas(page: DevToolsSession): Promise<Rectangle[]> {
  const { screenInfos } = await page.send("Emulation.getScreenInfos");
  return screenInfos
    .toSorted((one, other) => Number(other.isPrimary) - Number(one.isPrimary))
    .map(({ availLeft, availTop, availWidth, availHeight }) => ({
      ...{ x: availLeft, y: availTop },
      ...{ width: availWidth, height: availHeight },
    }));
}
