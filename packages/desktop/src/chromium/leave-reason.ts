import type { DevToolsEvent } from "./devtools-pipe";

/** Why a page is asked whether it may be left. */
export type LeaveReason = { kind: "close" } | { kind: "reload" } | { kind: "navigation"; address: string };

export interface LeaveReasons {
  note(event: DevToolsEvent): void;
  /** The reason of the question that the browser asks now. */
  take(): LeaveReason;
}

/**
 * The browser asks the same question before it closes, reloads or navigates. Only the latter two are announced:
 * shortly before the question, and called off when they end without one.
 */
export function createLeaveReasons(mainFrameId: string): LeaveReasons {
  let announced: LeaveReason | undefined;
  return {
    note({ name, payload }) {
      switch (name) {
        case "Page.frameRequestedNavigation":
          if (payload.frameId !== mainFrameId || payload.disposition !== "currentTab") return;
          announced = payload.reason === "reload" ? { kind: "reload" } : { kind: "navigation", address: payload.url };
          return;
        case "Page.frameStartedNavigating":
          if (payload.frameId !== mainFrameId) return;
          announced = payload.navigationType.startsWith("reload")
            ? { kind: "reload" }
            : { kind: "navigation", address: payload.url };
          return;
        case "Page.frameClearedScheduledNavigation":
        case "Page.frameStoppedLoading":
          if (payload.frameId === mainFrameId) announced = undefined;
          return;
        case "Page.frameNavigated":
          if (payload.frame.id === mainFrameId) announced = undefined;
      }
    },
    take() {
      const reason = announced ?? { kind: "close" };
      announced = undefined;
      return reason;
    },
  };
}
