import type { NoticeName, RequestName, SynchronousName } from "./catalog";

/** What a page can send although no handler answers it yet. A feature takes its names out when it handles them. */
export const notYetBuilt = new Set<RequestName | NoticeName | SynchronousName>([
  // agent-runs

  // agent-sessions

  // chat

  // chat-tools

  // core-targets

  // desktop-services

  // files

  // goals

  // memory

  // messaging-bridges

  // quick-input

  // session-files
  "agent:core-fs-op",
  "agent:core-fs-probe",
  "agent:core-session-file-roots",
  "agent:core-session-fs-op",
  "agent:core-session-list-directory",

  // storage
  "core-domain:storage-gc-quarantine",
  "core-domain:workspace-vcs-diff",
  "core-domain:workspace-vcs-status",

  // terminals

  // window
  "window:report-phase",

  // workspaces
]);
