/*
 * Leads from an element, or its nearest marked ancestor, through the tab id to the tab and its
 * preview state. The path is taken from that state, and a gap at any step gives undefined.
 */
import type { Store } from "../core-target/core-target-atoms";
import { tabsAtom } from "../tabs/tab-atoms";
import { filePreviewStatesAtom } from "./preview-state";

/** The file whose preview an element stands in, and its session. */
export function previewAround(
  store: Store,
  element: Element | null,
): { sessionId: string; filePath: string } | undefined {
  const id = element?.closest<HTMLElement>("[data-preview-tab-id]")?.dataset.previewTabId;
  const tab = id === undefined ? undefined : store.get(tabsAtom).find((each) => each.id === id);
  const state = tab && store.get(filePreviewStatesAtom).get(tab.id);
  return state && { sessionId: tab.sessionId, filePath: state.filePath };
}
