import type { DevToolsEvent } from "../../devtools";

/** Why a page is asked whether it may be left. */
export type LeaveReason = { kind: "close" } | { kind: "reload" } | { kind: "navigation"; address: string };

type Announcer = "page" | "browser";

interface LeaveReasons {
  note(event: DevToolsEvent): void;
  /**
   * The reason of the question that the browser asks the document of this frame now. Undefined when only the frame
   * leaves its document and the page stays.
   */
  take(frameId: string): LeaveReason | undefined;
}

/**
 * The browser asks the same question before it closes, reloads or navigates. Only the latter two are announced:
 * shortly before the question, and called off when they end without one. Page and browser each announce their own, and
 * their events overtake each other: neither may call off what the other announced, or a reload would close the window.
 */
export function createLeaveReasons(mainFrameId: string): LeaveReasons {
  const leavingFrames = new Set<string>();
  let announced: { reason: LeaveReason; by: Announcer } | undefined;

  function announce(frameId: string, by: Announcer, reason: LeaveReason): void {
    if (frameId === mainFrameId) announced = { reason, by };
    else leavingFrames.add(frameId);
  }

  function callOff(frameId: string, by?: Announcer): void {
    if (frameId !== mainFrameId) leavingFrames.delete(frameId);
    else if (!by || announced?.by === by) announced = undefined;
  }

  return {
    note({ name, payload }) {
      switch (name) {
        case "Page.frameRequestedNavigation": {
          const { frameId, reason, url, disposition } = payload;
          if (disposition !== "currentTab") return;
          return announce(
            frameId,
            "page",
            reason === "reload" ? { kind: "reload" } : { kind: "navigation", address: url },
          );
        }
        case "Page.frameStartedNavigating": {
          const { frameId, navigationType, url } = payload;
          const isReload = navigationType.startsWith("reload");
          return announce(frameId, "browser", isReload ? { kind: "reload" } : { kind: "navigation", address: url });
        }
        case "Page.frameClearedScheduledNavigation":
          return callOff(payload.frameId, "page");
        case "Page.frameStoppedLoading":
          return callOff(payload.frameId, "browser");
        case "Page.frameDetached":
          return callOff(payload.frameId);
        case "Page.frameNavigated":
          return callOff(payload.frame.id);
      }
    },
    take(frameId) {
      if (leavingFrames.delete(frameId)) return undefined;
      const reason = announced?.reason ?? { kind: "close" };
      announced = undefined;
      return reason;
    },
  };
}
