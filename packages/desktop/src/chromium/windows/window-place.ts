import { setTimeout as delay } from "node:timers/promises";
import type { Protocol } from "devtools-protocol";
import { withoutAbsent } from "@riziro/shared";
import type { Rectangle, WindowState } from "../../runtime";
import type { DevToolsSession } from "../../devtools";
import { isSameState, stateAfter, unknownState } from "./window-state";

type Bounds = Protocol.Browser.Bounds;

/** Where a window is and how it shows, as the browser knows it. */
export interface WindowPlace {
  readonly state: WindowState;
  /** The window may have changed: looks until it rests. */
  settle(): void;
  /** Resolves when `state` is what the user sees, also after a move that nobody told of. */
  refresh(): Promise<void>;
  setBounds(bounds: Partial<Rectangle>): Promise<void>;
  show(windowState: "minimized" | "maximized" | "fullscreen"): Promise<void>;
  /** To the normal state, whatever it takes. */
  restore(): Promise<void>;
  /** Brings a minimised window back as it was before. */
  unminimize(): Promise<void>;
}

const restMs = 100;
const restLimitMs = 2_000;

/** Finds the place of a new window and moves it at once when it is to be elsewhere. */
export async function findWindowPlace(
  browser: DevToolsSession,
  targetId: string,
  wanted: Partial<Rectangle>,
  onChanged: (state: WindowState) => void,
): Promise<WindowPlace> {
  const { windowId, bounds } = await browser.send("Browser.getWindowForTarget", { targetId });
  const asked = withoutAbsent({ left: wanted.x, top: wanted.y, width: wanted.width, height: wanted.height });
  const isElsewhere = Object.entries(asked).some(([side, value]) => bounds[side as keyof Bounds] !== value);
  if (isElsewhere) {
    // Some systems open a window maximised when the last one was.
    if (bounds.windowState !== "normal") {
      browser.tell("Browser.setWindowBounds", { windowId, bounds: { windowState: "normal" } });
    }
    browser.tell("Browser.setWindowBounds", { windowId, bounds: asked });
  }
  let state = stateAfter(unknownState, isElsewhere ? { ...bounds, ...asked, windowState: "normal" } : bounds);
  /** Until the system has done that, it still shows the window as it opened. */
  let isMoving = isElsewhere;
  let settling: Promise<void> | undefined;
  let isHinted = false;

  function become(next: WindowState): void {
    if (isSameState(state, next)) return;
    state = next;
    onChanged(state);
  }

  async function look(): Promise<Bounds> {
    const seen = (await browser.send("Browser.getWindowBounds", { windowId })).bounds;
    become({ ...stateAfter(state, seen), normalBounds: state.normalBounds });
    return seen;
  }

  /** Window managers move a window through places that nobody chose; only the one where it rests counts. */
  async function untilRest(): Promise<void> {
    const end = performance.now() + restLimitMs;
    let seen = await look();
    for (let isResting = false; !isResting && performance.now() < end;) {
      isHinted = false;
      await delay(restMs);
      const before = JSON.stringify(seen);
      seen = await look();
      isResting = !isHinted && JSON.stringify(seen) === before;
    }
    become(stateAfter(state, seen));
  }

  function rest(): Promise<void> {
    isHinted = true;
    return (settling ??= untilRest().finally(() => (settling = undefined)));
  }

  async function change(wanted: Bounds): Promise<void> {
    await browser.send("Browser.setWindowBounds", { windowId, bounds: wanted });
    await rest();
  }

  async function restore(): Promise<void> {
    // A window that was minimised while maximised needs two steps.
    for (let step = 0; step < 2 && (await look()).windowState !== "normal"; step++) {
      await change({ windowState: "normal" });
    }
  }

  return {
    get state() {
      return state;
    },
    settle: () => void rest().catch(() => {}),
    async refresh() {
      const { bounds } = await browser.send("Browser.getWindowBounds", { windowId });
      if (settling || !isSameState(state, stateAfter(state, bounds))) await rest();
    },
    async setBounds({ x, y, width, height }) {
      await restore();
      await change(withoutAbsent({ left: x, top: y, width, height }));
    },
    async show(windowState) {
      if ((await look()).windowState === windowState && !isMoving) return;
      isMoving = false;
      // The browser goes to these states only from the normal one, except that a maximised window may be minimised.
      if (windowState !== "minimized" || state.isFullScreen) await restore();
      await change({ windowState });
    },
    restore,
    async unminimize() {
      if ((await look()).windowState === "minimized") await change({ windowState: "normal" });
    },
  };
}
