import { push, request, synchronous } from "./row";

export const desktopServiceMessages = {
  "notification-sound:add": request<[sourcePath: string, label?: string]>().as("addCustomNotificationSound"),
  "notification-sound:remove": request<[id: string]>().as("removeCustomNotificationSound"),
  "notification-sound:get-url": request<[fileName: string]>().as("getCustomSoundUrl"),

  "desktop-notification:show": request<[notice: { title: string; body: string }]>()
    .sending((title: string, body: string) => [{ title, body }])
    .as("showDesktopNotification"),
  "desktop-notification:clicked": push().as("onDesktopNotificationClicked"),

  "scratch-pad:load": request().as("loadScratchPad"),
  "scratch-pad:save": request<[content: string]>().as("saveScratchPad"),
  "scratch-pad:export": request<[markdown: string, dirPath: string, filename?: string]>().as("exportScratchPad"),
  "scratch-pad:choose-export-path": request<[defaultName?: string]>().as("chooseExportPath"),
  "scratch-pad:save-sync": synchronous<[content: string], boolean>().as("saveScratchPadSync"),

  "app-icon:set": request<[variantId: string]>().as("setAppIcon"),

  "dock-badge:set-count": request<[count: number]>().as("setDockBadgeCount"),

  "pen:recognize": request<[pngBase64: string]>().as("recognizeHandwriting"),
};
