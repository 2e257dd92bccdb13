/*
 * Clicks an element from within the page and, if nothing is seen to change, may click once more
 * with the real pointer. One look taken before the first click serves as the measure for both. The
 * second click is held back unless the target's kind allows a retry and no request has started
 * since. "failed" means that the page did not click, "unknown" that a click left no visible
 * change.
 */
import { BrowserTimeoutError, OperationAbortedError } from "../page/limits";
import { watchEffects, type Effect, type Watched } from "./effects";
import { highlight } from "./highlight";
import { centerOf } from "./places";
import { isGone, type ElementRef, type References } from "./references";
import { kindOfTarget } from "./target-kind";

export interface ClickPorts extends Omit<Watched, "frame"> {
  references: References;
}

interface Clicked extends Pick<Effect, "appeared"> {
  outcome: "verified" | "unknown" | "failed";
}

export async function clickElement(target: ElementRef, ports: ClickPorts): Promise<Clicked> {
  const { page, references, isLoading, signal } = ports;
  const assertCurrent = references.guard(signal);
  // If this count has grown after the first click, that click has set something going, and a
  // second could do it twice.
  const requestsBefore = page.requests.started;
  const settled = await watchEffects({ ...ports, frame: target.frame });
  highlight(page, target);
  assertCurrent();

  try {
    // Undefined means that the element is gone and throws; false means that it is there but was
    // not clicked.
    const isClicked = await page.visitElement(target, signal)("clickOn");
    if (isClicked === undefined) throw isGone(target);
    if (!isClicked) return { outcome: "failed", appeared: [] };
  } catch (error) {
    // The click itself may have led to another document, or closed the page.
    if (page.web.isClosed) return { outcome: "verified", appeared: [] };
    // A document replaced by the click breaks off the answer to it. Such an error counts as a sign
    // that the click worked, so the watcher gets to judge; a stop or a timeout is still thrown.
    const hasLeft = /context|navigat|destroyed/i.test(String(error)) || isLoading();
    const isOver = error instanceof OperationAbortedError || error instanceof BrowserTimeoutError;
    if (isOver || !hasLeft) throw error;
  }
  let effect = await settled();

  // Some controls only listen to the real pointer.
  if (!effect.hasChanged && kindOfTarget(target) === "safe-retry" && page.requests.started === requestsBefore) {
    // Asked on both sides of centerOf, because the page can change while its position is being
    // fetched.
    assertCurrent();
    const place = { ...(await centerOf(target, page, signal)), button: "left", clickCount: 1 } as const;
    assertCurrent();
    const { send } = page.commands({ signal });
    await send("Input.dispatchMouseEvent", { type: "mouseMoved", x: place.x, y: place.y });
    await send("Input.dispatchMouseEvent", { type: "mousePressed", ...place });
    await send("Input.dispatchMouseEvent", { type: "mouseReleased", ...place });
    effect = await settled();
  }
  // A click that changed nothing to be seen may still have done something.
  return { outcome: effect.hasChanged ? "verified" : "unknown", appeared: effect.appeared };
}
