import { useAtomValue } from "jotai";
import { shownSplitAtom } from "../../state";
import { TabPlace } from "./content/tab-place";
import { SplitView } from "./split/split-view";
import { TabDropPreview } from "./split/tab-drop-preview";

/** The active tab, with the other one of its pair beside it. */
export function MainSurface({ activeTabId }: { activeTabId: string }) {
  const split = useAtomValue(shownSplitAtom);
  return (
    <div
      id="tab-content"
      role="tabpanel"
      {...(split ? { "aria-label": "左右双栏" } : { "aria-labelledby": `tab-${activeTabId}` })}
      // It has the focus only until something in it takes it.
      className="group/split relative h-full outline-none"
    >
      {split ? (
        <SplitView group={split} />
      ) : (
        <div data-group-drop-region data-riziro-navigation-surface className="h-full">
          <TabPlace tabId={activeTabId} />
        </div>
      )}
      <TabDropPreview on="left" />
      <TabDropPreview on="right" />
    </div>
  );
}
