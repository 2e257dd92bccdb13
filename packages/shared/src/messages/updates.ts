import { push, request } from "./row";

export const updateMessages = {
  "changelog:get": request().as("updater.getChangelog"),

  "github-release:get-latest": request().as("getLatestRelease"),
  "github-release:list": request<[options?: unknown]>().as("listReleases"),
  "github-release:get-by-tag": request<[tag: string]>().as("getReleaseByTag"),

  "updater:check": request().as("updater.checkForUpdates"),
  "updater:get-status": request().as("updater.getStatus"),
  "updater:quit-and-install": request().as("updater.quitAndInstall"),
  "updater:status-changed": push<[payload: unknown]>().as("updater.onStatusChanged"),
};
