import { atom, useAtomValue, useStore } from "jotai";
import { useEffect, useLayoutEffect, useState } from "react";
import { createPortal } from "react-dom";
import { isBeingEdited, isWorkTab, shownTabIdsAtom, tabsAtom, type TabRecord } from "../../../state";
import { awaitedPreviewAtom } from "../../../state/previews/preview-state";
import { TabContent } from "./tab-content";
import { elementOf, giveRoom, removeFrame } from "./tab-place";

const neededTabIdsAtom = atom((get) => {
  const awaited = get(awaitedPreviewAtom);
  return awaited === null ? get(shownTabIdsAtom) : [...get(shownTabIdsAtom), awaited.tabId];
});

/** So many files that are not seen at the moment stay as the reader left them. */
const keptPreviews = 6;

/**
 * The views of the tabs, each drawn into its frame. A conversation's is made anew whenever its tab is shown. Files and
 * terminals stay while others are looked at. It stands behind the places in the page, so that a view that measures
 * itself when it begins is already where it will be seen.
 */
export function TabViews() {
  const store = useStore();
  const tabs = useAtomValue(tabsAtom);
  const shown = useAtomValue(shownTabIdsAtom);
  const [used, setUsed] = useState(shown);
  useEffect(
    () =>
      store.sub(neededTabIdsAtom, () => setUsed((before) => [...new Set([...store.get(neededTabIdsAtom), ...before])])),
    [store],
  );
  const kept = staying(tabs, used);
  return [...new Set([...shown, ...kept])].map((id) => <TabView key={id} tabId={id} />);
}

function TabView({ tabId }: { tabId: string }) {
  useLayoutEffect(() => () => removeFrame(tabId), [tabId]);
  const awaited = useAtomValue(awaitedPreviewAtom);
  const ownWait = awaited?.tabId === tabId ? awaited : null;
  useLayoutEffect(() => {
    if (ownWait) giveRoom(tabId);
  }, [ownWait, tabId]);
  return createPortal(<TabContent tabId={tabId} />, elementOf(tabId));
}

/** Of the tabs that have been seen, the last one first, those whose views stay while they are not. */
function staying(tabs: readonly TabRecord[], used: readonly string[]): readonly string[] {
  const stays = (tab: TabRecord) => isWorkTab(tab) || tab.type === "plugin";
  const work = used.filter((id) => tabs.some((tab) => tab.id === id && stays(tab)));
  let previews = 0;
  return work.filter((id) => {
    const isPreview = tabs.some((tab) => tab.id === id && tab.type === "preview");
    return !isPreview || ++previews <= keptPreviews || isBeingEdited(id);
  });
}
