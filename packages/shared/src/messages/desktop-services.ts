import type { CustomNotificationSound } from "../settings";
import type { Feedback } from "./types/feedback";
import { push, request, synchronous } from "./row";

/** Small services of the desktop. */
export const desktopServiceMessages = {
  "notification-sound:add": request<[sourcePath: string, label: string], CustomNotificationSound>().as(
    "addCustomNotificationSound",
  ),
  "notification-sound:remove": request<[id: string], CustomNotificationSound[]>().as("removeCustomNotificationSound"),
  "notification-sound:get-url": request<[fileName: string], string>().as("getCustomSoundUrl"),

  // A click names the session that its notice was about: several notices can be on the screen.
  "desktop-notification:show": request<
    [notice: { title: string; body: string; sessionId?: string | undefined }],
    void
  >()
    .sending((title: string, body: string, sessionId?: string) => [{ title, body, sessionId }])
    .as("showDesktopNotification"),
  /** What the session's notices asked or told has been seen to. */
  "desktop-notification:withdraw": request<[sessionId: string], void>().as("withdrawDesktopNotifications"),
  "desktop-notification:clicked": push<[sessionId?: string]>().as("onDesktopNotificationClicked"),

  // `base` is the text that the page had from the host, or saved, before its changes: what other windows wrote since
  // then stays. Every window hears of a new text as a change of the catalog "scratch-pad".
  "scratch-pad:load": request<[], string>().as("loadScratchPad"),
  "scratch-pad:save": request<[content: string, base?: string], boolean>().as("saveScratchPad"),
  "scratch-pad:export": request<[markdown: string, dirPath: string, filename?: string], string>().as(
    "exportScratchPad",
  ),
  "scratch-pad:choose-export-path": request<[defaultName?: string], string | null>().as("chooseExportPath"),
  "scratch-pad:save-sync": synchronous<[content: string, base?: string], boolean>().as("saveScratchPadSync"),

  "app-icon:set": request<[variantId: string], boolean>().as("setAppIcon"),

  "dock-badge:set-count": request<[count: number], boolean>().as("setDockBadgeCount"),

  /** Addresses of the makers; empty where this build has none. */
  "makers:get-pages": request<[], { website: string; releasePage: string; takesFeedback: boolean }>().as(
    "getMakersPages",
  ),
  "makers:send-feedback": request<[feedback: Feedback], void>().as("sendFeedback"),

  "pen:recognize": request<
    [pngBase64: string],
    { text: string; error?: "unsupported-platform" | "recognize-failed" | "helper-missing" }
  >().as("recognizeHandwriting"),
};
