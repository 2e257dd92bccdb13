import type { DevToolsEvent } from "./devtools-pipe";

/** Why a page is asked whether it may be left. */
export type LeaveReason = { kind: "close" } | { kind: "reload" } | { kind: "navigation"; address: string };

export interface LeaveReasons {
  note(event: DevToolsEvent): void;
  /**
   * The reason of the question that the browser asks the document of this frame now. Undefined when only the frame
   * leaves its document and the page stays.
   */
  take(frameId: string): LeaveReason | undefined;
}

/**
 * The browser asks the same question before it closes, reloads or navigates. Only the latter two are announced:
 * shortly before the question, and called off when they end without one.
 */
export function createLeaveReasons(mainFrameId: string): LeaveReasons {
  const leavingFrames = new Set<string>();
  let announced: LeaveReason | undefined;

  function announce(frameId: string, reason: LeaveReason): void {
    if (frameId === mainFrameId) announced = reason;
    else leavingFrames.add(frameId);
  }

  function callOff(frameId: string): void {
    if (frameId === mainFrameId) announced = undefined;
    else leavingFrames.delete(frameId);
  }

  return {
    note({ name, payload }) {
      switch (name) {
        case "Page.frameRequestedNavigation": {
          const { frameId, reason, url, disposition } = payload;
          if (disposition !== "currentTab") return;
          return announce(frameId, reason === "reload" ? { kind: "reload" } : { kind: "navigation", address: url });
        }
        case "Page.frameStartedNavigating": {
          const { frameId, navigationType, url } = payload;
          const isReload = navigationType.startsWith("reload");
          return announce(frameId, isReload ? { kind: "reload" } : { kind: "navigation", address: url });
        }
        case "Page.frameClearedScheduledNavigation":
        case "Page.frameStoppedLoading":
        case "Page.frameDetached":
          return callOff(payload.frameId);
        case "Page.frameNavigated":
          return callOff(payload.frame.id);
      }
    },
    take(frameId) {
      if (leavingFrames.delete(frameId)) return undefined;
      const reason = announced ?? { kind: "close" };
      announced = undefined;
      return reason;
    },
  };
}
