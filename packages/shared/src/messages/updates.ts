import { push, request } from "./row";
import type { ChangelogEntry, PublishedRelease, UpdateStatus } from "./types/update";

/** New versions of the application and what is in them. */
export const updateMessages = {
  "changelog:get": request<[], ChangelogEntry[]>().as("updater.getChangelog"),

  "github-release:get-by-tag": request<[tag: string], PublishedRelease | null>().as("getReleaseByTag"),

  "updater:check": request<[], void>().as("updater.checkForUpdates"),
  "updater:get-status": request<[], UpdateStatus>().as("updater.getStatus"),
  "updater:quit-and-install": request<[], void>().as("updater.quitAndInstall"),
  /** The one that ran before, if it can still be used. */
  "updater:get-former-version": request<[], string | null>().as("updater.getFormerVersion"),
  "updater:go-back": request<[], void>().as("updater.goBack"),
  /** The person has read that a version was taken back. */
  "updater:acknowledge": request<[], void>().as("updater.acknowledge"),
  "updater:status-changed": push<[status: UpdateStatus]>().as("updater.onStatusChanged"),
};
