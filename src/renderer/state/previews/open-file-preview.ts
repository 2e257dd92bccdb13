import { useStore } from "jotai";
import { useCallback } from "react";
import type { Store } from "../core-target/core-target-atoms";
import { activateTab } from "../sessions/activate-tab";
import { openTab } from "../tabs/open-tab";
import { tabsAtom } from "../tabs/tab-atoms";
import { previewTabIdFor } from "../tabs/tab-record";
import { detachedPreviewsAtom, filePreviewStatesAtom, type FilePreviewState } from "./preview-state";

export type FilePreviewRequest = Pick<FilePreviewState, "filePath"> & Partial<FilePreviewState>;

/** Shows a file of an agent's session in a tab, and answers the tab's id: in a preview's own window there is none. */
export function openFilePreview(store: Store, sessionId: string, request: FilePreviewRequest): string {
  const record: FilePreviewState = { previewOnly: true, readOnly: false, ...request };
  const shownHere = store.get(detachedPreviewsAtom);
  if (shownHere) {
    store.set(detachedPreviewsAtom, [...shownHere, record]);
    return "";
  }
  const tabId = previewTabIdFor(sessionId, record.filePath);
  store.set(filePreviewStatesAtom, (states) => new Map(states).set(tabId, record));
  const title = record.filePath.split(/[\\/]/).findLast(Boolean) ?? record.filePath;
  const { tabs } = openTab(store.get(tabsAtom), {
    type: "preview",
    sessionId,
    title,
    filePath: record.filePath,
    workSurface: "right",
  });
  store.set(tabsAtom, tabs);
  activateTab(store, tabs.find(({ id }) => id === tabId) ?? null);
  return tabId;
}

export function useOpenFilePreview(): (sessionId: string, request: FilePreviewRequest) => string {
  const store = useStore();
  return useCallback((sessionId, request) => openFilePreview(store, sessionId, request), [store]);
}
