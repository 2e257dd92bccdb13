import { useAtomValue, useStore } from "jotai";
import { useEffect, useEffectEvent } from "react";
import { sayAloud } from "../../lib/say-aloud";
import { activeTabAtom, shownSplitAtom } from "../../state";
import { TabPlace } from "./content/tab-place";
import { SplitView } from "./split/split-view";
import { TabDropPreview } from "./split/tab-drop-preview";

/** The active tab, with the other one of its pair beside it. */
export function MainSurface({ activeTabId }: { activeTabId: string }) {
  const split = useAtomValue(shownSplitAtom);
  const store = useStore();
  const title = useEffectEvent(() => store.get(activeTabAtom)?.title);
  // Who listens would come from one place to write to another, without a word of whose it is.
  useEffect(() => {
    const isHeard = document.activeElement?.closest("[role=tablist], [data-row]") != null;
    if (!isHeard) sayAloud(title() ?? "");
  }, [activeTabId]);
  return (
    <div
      id="tab-content"
      role="tabpanel"
      {...(split ? { "aria-label": "左右双栏" } : { "aria-labelledby": `tab-${activeTabId}` })}
      // The panel has the focus only until something in it takes it.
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
