import { atom } from "jotai";
import { afterMove, legibleName, type PathMove } from "../../lib/paths";
import type { Store } from "../core-target/core-target-atoms";
import { closeTabsOf } from "../sessions/close-tabs-of";
import { activeTabIdAtom, tabMruAtom, tabsAtom } from "../tabs/tab-atoms";
import { previewTabIdFor } from "../tabs/tab-record";
import { splitGroupsAtom } from "../tabs/work-surfaces";
import { filePreviewStatesAtom, lastPreviewsAtom, withoutRequest, type FilePreviewState } from "./preview-state";
import { draftOf, moveDrafts } from "./text-drafts";

/** Previews of what was renamed or moved go on with it, and so does what was changed in them and not saved. */
export async function movePreviews(store: Store, move: PathMove, sessionId: string): Promise<void> {
  const tabsToMove = () =>
    store.get(tabsAtom).flatMap(({ filePath = "", ...tab }) => {
      const path = afterMove(move, filePath);
      return path === filePath ? [] : { ...tab, filePath, nextId: previewTabIdFor(tab.sessionId, path) };
    });
  // A preview that is open there can only have said that there was no such file.
  const taken = tabsToMove().map(({ nextId }) => nextId);
  closeTabsOf(store, taken);
  await moveDrafts(move, sessionId).catch((error: unknown) => console.error("[文件预览] 移动草稿失败:", error));
  for (const tab of tabsToMove()) {
    // Text that had to stay is saved from where it is.
    if (!draftOf(tab)) store.set(moveTabAtom, tab, move);
  }
  store.set(lastPreviewsAtom, (previews) => new Map([...previews].map(([id, state]) => [id, withMove(state, move)])));
}

/** The id of a preview's tab tells its file, so it stands under another one everywhere. */
const moveTabAtom = atom(null, (_, set, { id, nextId }: { id: string; nextId: string }, move: PathMove) => {
  const idNow = <Id extends string | null>(each: Id) => (each === id ? nextId : each);
  set(tabsAtom, (tabs) =>
    tabs.map((tab) => {
      if (tab.id !== id) return tab;
      const filePath = afterMove(move, tab.filePath!);
      return { ...tab, id: nextId, filePath, title: legibleName(filePath) };
    }),
  );
  set(activeTabIdAtom, idNow);
  set(tabMruAtom, (keys) => keys.map(idNow));
  set(splitGroupsAtom, (groups) =>
    groups.map(({ leftTabId, rightTabId, focusedTabId }) => ({
      leftTabId: idNow(leftTabId),
      rightTabId: idNow(rightTabId),
      focusedTabId: idNow(focusedTabId),
    })),
  );
  set(
    filePreviewStatesAtom,
    (states) => new Map([...states].map(([key, state]) => [idNow(key), key === id ? withMove(state, move) : state])),
  );
});

/** An agent that waits for it has asked for the old place, and git compares what lies at the new one. */
function withMove(state: FilePreviewState, move: PathMove): FilePreviewState {
  const filePath = afterMove(move, state.filePath);
  if (filePath === state.filePath) return state;
  const { dirPath: _, gitRoot: __, ...rest } = withoutRequest(state);
  return { ...rest, filePath };
}
