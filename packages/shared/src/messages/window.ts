import { notice, push, request, windowRequest } from "./row";
import type { WindowMoveRequest } from "./types/window";

export const windowMessages = {
  "window:minimize": request().as("windowMinimize"),
  "window:maximize": request().as("windowMaximize"),
  "window:close": request().as("windowClose"),
  "window:is-maximized": request().as("windowIsMaximized"),
  "window:is-full-screen": request().as("windowIsFullScreen"),
  "window:get-bootstrap": request().as("getWindowBootstrap"),
  "window:report-sessions": request<[sessions: unknown]>().as("reportWindowSessions"),
  "window:focus-session": request<[session: unknown, intentId: string, focusOther: boolean]>().as("focusSessionWindow"),
  "window:move-session-here": request<[session: unknown]>().as("moveSessionToThisWindow"),
  "window:report-phase": request<[phase: unknown]>().as("reportWindowPhase"),
  "window:ack-tab-handoff": request<[handoffId: string]>().as("ackWindowTabHandoff"),
  "window:confirm-bootstrap": request<[handoffId: string]>().as("confirmWindowBootstrap"),
  "window:open-tab-in-new-window": request<[tab: unknown]>().as("openTabInNewWindow"),
  "window:return-to-main": request<[tab: unknown]>().as("returnTabToMain"),
  "window:move-reply": notice<[handoffId: string, result: unknown]>(),
  "window:full-screen-changed": push<[payload: unknown]>().as("onWindowFullScreenChanged"),
  "window:maximize-changed": push<[payload: unknown]>().as("onWindowMaximizeChanged"),
  "window:app-windows-changed": push<[payload: unknown]>().as("onAppWindowsChanged"),
  "window:tab-handoff": push<[payload: unknown]>().as("onWindowTabHandoff"),
  "window:reattach-tab": push<[payload: unknown]>().as("onReattachTab"),
  "window:session-navigation": windowRequest<WindowMoveRequest, unknown>().as("onWindowSessionNavigation"),
  "window:move-prepare": windowRequest<WindowMoveRequest, unknown>().as("onPrepareWindowSessionMove"),
  "window:move-accept": windowRequest<WindowMoveRequest, unknown>().as("onAcceptWindowSessionMove"),

  "tray:open-agent-session": push<[payload: unknown]>().as("onTrayOpenAgentSession"),
  "tray:create-session": push<[payload: unknown]>().as("onTrayCreateSession"),

  "menu:close-tab": push().as("onMenuCloseTab"),
};
