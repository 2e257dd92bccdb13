// What the window's page is about: its tabs, its lists of sessions, and how to open, create and close.

export { audiblePagesAtom } from "./browser/audible-pages";
export {
  browserGuestsAtom,
  browserSessionStatesAtom,
  guestKeyOf,
  type BrowserSessionState,
} from "./browser/browser-states";
export { applyBrowserSessionState, readBrowserState } from "./browser/browser-tabs";
export { actOnDownload, shownDownloadsAtom, wordsOfDownload } from "./browser/downloads";
export {
  openBrowserTabInFront,
  openFileInBrowser,
  openSessionBrowserTab,
  showSessionBrowser,
} from "./browser/open-browser";
export { showPage } from "./browser/show-page";
export {
  chooseFolder,
  coreFolderRequestAtom,
  isOnRemoteCoreAtom,
  type CoreFolderRequest,
} from "./core-target/choose-folder";
export { coreTargetStateAtom, markCore, type Store } from "./core-target/core-target-atoms";
export { activeMainViewAtom, capabilityDomainAtom, capabilityRevisionAtom, type MainView } from "./main-view/main-view";
export { leaveEditsAtom } from "./main-view/unsaved-edits";
export { openFilePreview, useOpenFilePreview, type FilePreviewRequest } from "./previews/open-file-preview";
export { previewAround } from "./previews/preview-around";
export {
  detachedPreviewsAtom,
  filePreviewStatesAtom,
  previewedFoldersAtom,
  sessionFileRefreshCountersAtom,
  type FilePreviewState,
  lastPreviewsAtom,
} from "./previews/preview-state";
export {
  scratchPadContentAtom,
  scratchPadFailureAtom,
  scratchPadLoadedAtom,
  scratchPadRefreshTriggerAtom,
  scratchPadSaveFailedAtom,
} from "./scratch-pad/scratch-pad";
export * from "./sessions/activate-tab";
export { closeTabsOf } from "./sessions/close-tabs-of";
export { closeWhenAgreed, heldClosingAtom } from "./sessions/close-when-agreed";
export { isColleaguesEmpty } from "./sessions/begun-here";
export * from "./sessions/create-session";
export { openBeside } from "./sessions/open-beside";
export { openHere, openSession, useOpenSession } from "./sessions/open-session";
export { deletingHere } from "./sessions/rescue-drafts";
export { useVisitSession } from "./sessions/visit-session";
export { switchToMode } from "./sessions/switch-mode";
export { toFront, writeOnAfterPress, writeOnIn } from "./sessions/write-on";
export * from "./sessions/session-atoms";
export * from "./tabs/change-splits";
export { moveTab } from "./tabs/move-tab";
export * from "./tabs/move-work-tab";
export * from "./tabs/pane-widths";
export * from "./tabs/split-groups";
export * from "./tabs/tab-atoms";
export * from "./tabs/tab-record";
export * from "./tabs/work-surfaces";
export { noTerminalReasonAtom, openTerminal, toggleTerminal } from "./terminals/open-terminal";
export { TerminalTabsReconciler } from "./terminals/terminal-tabs-reconciler";
export { canLeaveAtom, dropOutside, moveSessionHere, moveToMainWindow, moveToNewWindow } from "./window/move-session";
export * from "./window/window-atoms";
export { WindowState } from "./window/window-state";
