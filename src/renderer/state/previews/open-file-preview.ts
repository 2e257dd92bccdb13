import { useStore } from "jotai";
import { useCallback } from "react";
import { flushSync } from "react-dom";
import { isStillAt, type NotedPlace } from "../../lib/hands";
import { legibleName } from "../../lib/paths";
import { toast } from "../../lib/toast";
import type { Store } from "../core-target/core-target-atoms";
import { focusTabView, isEditable } from "../keys";
import { activateTab } from "../sessions/activate-tab";
import { leadToTab } from "../sessions/lead-to-tab";
import { appSettingsAtom } from "../settings/app-settings";
import { moveTabToWorkSurface } from "../tabs/move-work-tab";
import { openTab } from "../tabs/open-tab";
import { pairAgentWithWorkTab } from "../tabs/split-groups";
import { tabsAtom } from "../tabs/tab-atoms";
import { isOnRightSurface, previewTabIdFor } from "../tabs/tab-record";
import { splitGroupsAtom } from "../tabs/work-surfaces";
import { isMainWindowAtom } from "../window/window-atoms";
import {
  awaitedPreviewAtom,
  detachedPreviewsAtom,
  filePreviewStatesAtom,
  lastPreviewsAtom,
  type FilePreviewState,
} from "./preview-state";

export type FilePreviewRequest = Pick<FilePreviewState, "filePath"> & Partial<FilePreviewState>;

/**
 * Shows a file of an agent's session: beside the conversation, or where the person wants it paired with that. What an
 * agent waits to have shown gets the main surface. Answers the tab's id, or nothing where this window has none for it.
 * For whoever has gone on from `place` the tab is only there, and a notice says so.
 */
export function openFilePreview(
  store: Store,
  sessionId: string,
  request: FilePreviewRequest,
  place: NotedPlace,
): string {
  const record: FilePreviewState = { previewOnly: true, readOnly: false, ...request };
  const shownHere = store.get(detachedPreviewsAtom);
  if (shownHere) {
    store.set(detachedPreviewsAtom, [...shownHere, record]);
    return "";
  }
  if (!store.get(isMainWindowAtom)) {
    toast.info("独立窗口暂不支持文件预览，请在主窗口打开");
    return "";
  }
  store.set(lastPreviewsAtom, (previews) => new Map(previews).set(sessionId, record));

  const tabId = previewTabIdFor(sessionId, record.filePath);
  const isAwaited = isAwaitedByAgent(record);
  const tabOf = () => store.get(tabsAtom).find(({ id }) => id === tabId);
  const existing = tabOf();
  if (isAwaited && existing && isOnRightSurface(existing) && !moveTabToWorkSurface(store, tabId, "main"))
    throw new Error("文件仍在编辑，暂不能打开正式预览");

  const isInFront = isStillAt(place);
  const isPaired = isInFront && store.get(appSettingsAtom).previewModePreference === "split";
  store.set(filePreviewStatesAtom, (states) => {
    const before = states.get(tabId);
    return !isAwaited && before && isAwaitedByAgent(before) ? states : new Map(states).set(tabId, record);
  });
  const title = legibleName(record.filePath);
  const workSurface = isAwaited || isPaired ? "main" : "right";
  const opened = { type: "preview", sessionId, title, filePath: record.filePath, workSurface } as const;
  store.set(tabsAtom, (tabs) => openTab(tabs, opened).tabs);
  if (isAwaited) store.set(awaitedPreviewAtom, { tabId });
  const show = () => activateTab(store, tabOf()!);
  if (!isInFront) {
    leadToTab(store, tabId, place, show);
    return tabId;
  }

  // While somebody writes in it, it stays where it is.
  if (isPaired && moveTabToWorkSurface(store, tabId, "main")) {
    const tabs = store.get(tabsAtom);
    const agentTabId = tabs.find((tab) => tab.type === "agent" && tab.sessionId === sessionId)!.id;
    store.set(splitGroupsAtom, (groups) => pairAgentWithWorkTab(groups, tabs, agentTabId, tabId) ?? groups);
  }
  flushSync(show);
  // Who has clicked a file goes on with it; who writes, with the text.
  if (!isAwaited && !isEditable(document.activeElement)) focusTabView(tabId);
  return tabId;
}

const isAwaitedByAgent = ({ previewRequestId, previewRevision }: FilePreviewState) =>
  previewRequestId !== undefined && previewRevision !== undefined;

export function useOpenFilePreview(): (sessionId: string, request: FilePreviewRequest, place: NotedPlace) => string {
  const store = useStore();
  return useCallback((sessionId, request, place) => openFilePreview(store, sessionId, request, place), [store]);
}
