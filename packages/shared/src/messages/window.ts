import { notice, push, request, windowRequest } from "./row";

/** The application's own windows: their controls, and the sessions that they show. */
export const windowMessages = {
  "window:minimize": request().as("windowMinimize"),
  "window:maximize": request().as("windowMaximize"),
  "window:is-maximized": request<[], boolean>().as("windowIsMaximized"),
  "window:maximize-changed": push<[isMaximized: boolean]>().as("onWindowMaximizeChanged"),
  "window:move-reply": notice<[handoffId: string, result: unknown]>(),
  "window:move-prepare": windowRequest<{ handoffId: string }, unknown>().as("onPrepareWindowSessionMove"),
};
