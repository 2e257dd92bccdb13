import { notice, push, request, windowRequest } from "./row";
import type {
  AppWindowSummary,
  WindowAcceptRequest,
  WindowBootstrap,
  WindowMoveResult,
  WindowNavigationRequest,
  WindowOpenResult,
  WindowPrepareRequest,
  WindowSessionRef,
  WindowTab,
  WindowTabHandoff,
} from "./types/window";

/** The application's own windows: their controls, the sessions they show, and what menus and tray ask of them. */
export const windowMessages = {
  "window:close": request<[], void>().as("windowClose"),

  "window:get-bootstrap": request<[], WindowBootstrap>().as("getWindowBootstrap"),
  "window:report-phase": request<[phase: string], void>().as("reportWindowPhase"),
  "window:confirm-bootstrap": request<[handoffId?: string], void>().as("confirmWindowBootstrap"),
  "window:report-sessions": request<[sessions: WindowSessionRef[]], void>().as("reportWindowSessions"),
  /** Something has changed what these requests answered. */
  "window:answers-outdated": push<[requests: readonly string[]]>().as("onAnswersOutdated"),
  "window:app-windows-changed": push<[windows: AppWindowSummary[]]>().as("onAppWindowsChanged"),

  "window:focus-session": request<
    [session: WindowSessionRef, intentId: string, focusOther: boolean],
    "local" | "other" | "blocked"
  >().as("focusSessionWindow"),
  "window:move-session-here": request<[session: WindowSessionRef], WindowMoveResult>().as("moveSessionToThisWindow"),
  "window:open-tab-in-new-window": request<[tab: WindowTab], WindowOpenResult>().as("openTabInNewWindow"),
  "window:return-to-main": request<[tab?: WindowTab], WindowMoveResult>().as("returnTabToMain"),
  "window:reattach-tab": push<[tab: WindowTab]>().as("onReattachTab"),
  "window:tab-handoff": push<[handoff: WindowTabHandoff]>().as("onWindowTabHandoff"),
  "window:ack-tab-handoff": request<[handoffId: string], void>().as("ackWindowTabHandoff"),

  "window:session-navigation": windowRequest<WindowNavigationRequest, boolean>().as("onWindowSessionNavigation"),
  "window:move-prepare": windowRequest<WindowPrepareRequest, { tab: WindowTab } | { error: string }>().as(
    "onPrepareWindowSessionMove",
  ),
  "window:move-accept": windowRequest<WindowAcceptRequest, WindowMoveResult>().as("onAcceptWindowSessionMove"),
  "window:move-reply": notice<[handoffId: string, result: unknown]>(),

  /** Without a target it is one of this desktop's. */
  "tray:open-agent-session":
    push<[session: { sessionId: string; title: string; targetId?: string }]>().as("onTrayOpenAgentSession"),
  "tray:create-session": push<[session: { mode: "chat" | "agent" }]>().as("onTrayCreateSession"),
};
