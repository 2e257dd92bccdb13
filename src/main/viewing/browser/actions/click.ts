import { BrowserTimeoutError, OperationAbortedError } from "../page/limits";
import { watchEffects, type Effect, type Watched } from "./effects";
import { highlight } from "./highlight";
import { centerOf } from "./places";
import { isGone, type ElementRef, type References } from "./references";

type TargetKind = "safe-retry" | "non-retryable" | "other";

const irreversible =
  /提交|支付|付款|购买|下单|结算|预订|订购|订阅|转账|删除|移除|清空|发送|发布|评论|回复|确认|确定|同意|授权|注册|注销|退出|加入|添加|submit|pay|buy|purchase|order|check ?out|book|subscribe|transfer|delete|remove|clear|send|post|publish|reply|confirm|accept|agree|authorize|sign ?(up|out)|log ?out|add/i;

/** Only what opens or shows something may be clicked once more; a second click on a switch would take the first back. */
export function kindOfTarget({ role, name }: Pick<ElementRef, "role" | "name">): TargetKind {
  if (irreversible.test(name)) return "non-retryable";
  return /^(button|link|tab|menuitem|treeitem|combobox)$/.test(role) ? "safe-retry" : "other";
}

export interface ClickPorts extends Omit<Watched, "frame"> {
  references: References;
}

interface Clicked extends Pick<Effect, "appeared"> {
  outcome: "verified" | "unknown" | "failed";
}

export async function clickElement(target: ElementRef, ports: ClickPorts): Promise<Clicked> {
  const { page, references, isLoading, signal } = ports;
  const assertCurrent = references.guard(signal);
  const requestsBefore = page.requests.started;
  const settled = await watchEffects({ ...ports, frame: target.frame });
  highlight(page, target);
  assertCurrent();

  try {
    const isClicked = await page.visitElement(target, signal)("clickOn");
    if (isClicked === undefined) throw isGone(target);
    if (!isClicked) return { outcome: "failed", appeared: [] };
  } catch (error) {
    // The click itself may have led to another document, or closed the page.
    if (page.web.isClosed) return { outcome: "verified", appeared: [] };
    const hasLeft = /context|navigat|destroyed/i.test(String(error)) || isLoading();
    const isOver = error instanceof OperationAbortedError || error instanceof BrowserTimeoutError;
    if (isOver || !hasLeft) throw error;
  }
  let effect = await settled();

  // Some controls only listen to the real pointer.
  if (!effect.hasChanged && kindOfTarget(target) === "safe-retry" && page.requests.started === requestsBefore) {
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
