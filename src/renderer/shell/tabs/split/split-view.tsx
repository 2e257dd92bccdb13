/*
 * Lays two panes on either side of a divider and shares the room by splitRatioAtom, which holds
 * the part of the right one. During a drag computePaneSlide tells whether a pane is being pushed
 * out: then the slide is kept in local state and the ratio rests, else the ratio follows the
 * pointer. Letting go closes the pushed side or lets its pane slide back. Each pane also listens
 * for focus and presses, to make its tab the active one.
 */
import { useAtom, useStore } from "jotai";
import { useEffect, useRef, useState } from "react";
import {
  activateTab,
  activeTabIdAtom,
  closeSplitSide,
  computePaneSlide,
  dissolveSplitGroup,
  narrowestPane,
  paneGap,
  splitRatio,
  splitRatioAtom,
  tabsAtom,
  type SplitGroup,
  type SplitSide,
} from "../../../state";
import { TabPlace } from "../content/tab-place";
import { Divider } from "./divider";
import { EmptySplitPane } from "./empty-split-pane";
import { SplitViewCloseButton } from "./split-view-close-button";

/** A pane that has been pushed this far goes when the divider is let go. */
const snapAt = 0.35;
/**
 * A little longer than the 150 ms transition of the pane, which would be cut short if the slide
 * were cleared sooner.
 */
const returnMs = 160;

/** A pane on its way out of the view, or back into it. */
interface PaneSlide {
  side: SplitSide;
  /**
   * A part of the pane's own width: 0.35 on the left side moves the pane by 35% of its width to
   * the left.
   */
  progress: number;
  isReturning: boolean;
}

/** Two tabs side by side. Whoever pushes the divider past the narrowest pane closes that side; its tab stays. */
export function SplitView({ group }: { group: SplitGroup }) {
  const store = useStore();
  const box = useRef<HTMLDivElement>(null);
  const [ratio, setRatio] = useAtom(splitRatioAtom);
  const [slide, setSlide] = useState<PaneSlide | null>(null);
  const returning = useRef<number>(undefined);
  // A pane may still be sliding back when the view goes, and its timer must not outlive it.
  useEffect(() => () => clearTimeout(returning.current), []);

  function drag(clientX: number): void {
    const { left, width } = box.current!.getBoundingClientRect();
    const [leftPane, rightPane] = ["left", "right"].map(
      (side) => box.current!.querySelector<HTMLElement>(`[data-group-drop-${side}-pane]`)!.offsetWidth,
    );
    const pointerX = clientX - left;
    const pushed = computePaneSlide({
      containerWidth: width,
      pointerX,
      leftPaneWidth: leftPane!,
      rightPaneWidth: rightPane!,
    });
    setSlide(pushed && { side: pushed.side, progress: pushed.progress, isReturning: false });
    // The gap belongs to neither pane, and half of it is taken off so that its middle is under the
    // pointer. If the gap were 1 and the width 801, a pointer at 600.5 would give the left pane
    // 600 of 800, and splitRatio would get 0.25 for the right one. The lower bound of 1 keeps a
    // very narrow box from dividing by zero.
    if (!pushed) setRatio(splitRatio(width, 1 - (pointerX - paneGap / 2) / Math.max(1, width - paneGap)));
  }

  function letGo(isWanted: boolean): void {
    // Without a slide the drag has set the ratio already, and nothing is left to do.
    if (!slide) return;
    if (isWanted && slide.progress >= snapAt) {
      setSlide(null);
      closeSplitSide(store, group, slide.side);
    } else {
      // The slide stays, with a progress of 0, until the timer clears it: the pane has its
      // transition only while isReturning is set, and would jump back without it.
      setSlide({ ...slide, progress: 0, isReturning: true });
      returning.current = window.setTimeout(() => setSlide(null), returnMs);
    }
  }

  const paneOf = (side: SplitSide) => (
    <Pane
      side={side}
      group={group}
      share={side === "right" ? ratio : 1 - ratio}
      slide={slide?.side === side ? slide : null}
    />
  );
  return (
    <div ref={box} data-group-drop-region className="flex h-full overflow-clip">
      {paneOf("left")}
      <Divider
        ratio={ratio}
        onDrag={(x) => slide?.isReturning !== true && drag(x)}
        onLetGo={letGo}
        onStep={(step) => setRatio(splitRatio(box.current!.clientWidth, ratio - step))}
      />
      {paneOf("right")}
      <SplitViewCloseButton onClose={() => dissolveSplitGroup(store, group)} />
    </div>
  );
}

interface PaneProps {
  side: SplitSide;
  group: SplitGroup;
  /** Of the room. */
  share: number;
  slide: PaneSlide | null;
}

function Pane({ side, group, share, slide }: PaneProps) {
  const store = useStore();
  const pane = useRef<HTMLDivElement>(null);
  const tabId = side === "left" ? group.leftTabId : group.rightTabId;
  useEffect(() => {
    // The view in it is no child of this one for React, and its frames keep their events to themselves.
    const element = pane.current!;
    const enter = () => {
      const tab = store.get(tabsAtom).find(({ id }) => id === tabId);
      // An empty pane finds no tab here and activates nothing. A press often brings the focus
      // along, and the second event then finds the tab active already.
      if (tab && store.get(activeTabIdAtom) !== tabId) activateTab(store, tab);
    };
    const names = ["focusin", "pointerdown"] as const;
    names.forEach((name) => element.addEventListener(name, enter));
    return () => names.forEach((name) => element.removeEventListener(name, enter));
  }, [store, tabId]);

  // The same bound as in letGo, so the pane fades just when letting go would close it.
  const isOnItsWayOut = slide && slide.progress >= snapAt;
  return (
    <div
      ref={pane}
      {...{ [`data-group-drop-${side}-pane`]: "" }}
      data-riziro-navigation-surface
      data-empty-pane={tabId ? undefined : true}
      style={{
        flex: `${share} 1 0`,
        minWidth: narrowestPane,
        translate: slide ? `${(side === "left" ? -1 : 1) * slide.progress * 100}%` : undefined,
      }}
      className={`@container relative overflow-clip transition-opacity ${slide?.isReturning ? "transition-[translate] duration-150" : ""} ${isOnItsWayOut ? "opacity-40" : ""}`}
    >
      {tabId ? <TabPlace tabId={tabId} /> : <EmptySplitPane group={group} />}
    </div>
  );
}
