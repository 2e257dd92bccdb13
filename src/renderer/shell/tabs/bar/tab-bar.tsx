/*
 * Draws the strip of open tabs and turns mouse, keyboard and menu input into changes of the shared
 * tab state. The items come from atoms, and each is drawn as a single tab or as a pair. Both
 * report back through callbacks that write to the store; the atoms then recompute and the strip is
 * drawn again, so the order of the tabs is not kept here. The tab being renamed is the one piece
 * of React state this component holds itself. Focus and scrolling find their elements through the
 * ids "tab-" plus item id, which the tabs must go on setting.
 */
import { useAtomValue, useStore } from "jotai";
import { ChevronDown } from "lucide-react";
import { useEffect, useMemo, useRef, useState, type KeyboardEvent, type MouseEvent } from "react";
import { flushSync } from "react-dom";
import { useShortcut } from "../../../state/keys";
import {
  activateTab,
  activeTabIdAtom,
  dissolveSplitGroup,
  dropIntoSplit,
  dropOutside,
  hasRightSurfaceAtom,
  isSessionTab,
  mainSurfaceTabsAtom,
  moveToMainWindow,
  moveToNewWindow,
  tabsAtom,
  type Store,
  type TabRecord,
} from "../../../state";
import { IconButton } from "../../../ui/icon-button";
import { Menu, MenuChoice } from "../../../ui/menu";
import { SessionMarks } from "../../session-marks";
import { chooseTab, closeTabInFocus, closeTabsHere } from "../keep-focus";
import { TabKindIcon } from "../tab-kinds";
import { keepInView } from "../keep-in-view";
import { moveToRight } from "../right/move-to-right";
import { dropPlaceOf } from "../split/tab-drop";
import type { TabBarCommands } from "../tab-actions";
import { useSlidingTabs } from "./sliding-tabs";
import { SplitGroupTab } from "./split-group-tab";
import { tabBarItemsAtom } from "./tab-bar-items";
import { followTabDrag } from "./tab-drag";
import { TabItem } from "./tab-item";
import { closeCandidates, moveItem } from "./tab-order";
import { TabTools } from "./tab-tools";
import { useIsOverflowing } from "./use-is-overflowing";

/** The open tabs. Where they do not fit the strip scrolls, and a menu lists all of them. */
export function TabBar() {
  const store = useStore();
  const tabs = useAtomValue(mainSurfaceTabsAtom);
  const items = useAtomValue(tabBarItemsAtom);
  const activeTabId = useAtomValue(activeTabIdAtom);
  const hasRightSurface = useAtomValue(hasRightSurfaceAtom);
  // For a pair this is the id of its first tab, whichever side is active: with the items a and (b,
  // c), an active c gives b. It is undefined when the active tab stands in no item of this strip.
  const activeItemId = items.find(({ tabIds }) => tabIds.includes(activeTabId ?? ""))?.id;
  const [renamedTabId, setRenamedTabId] = useState<string | null>(null);
  const strip = useRef<HTMLDivElement>(null);
  const isOverflowing = useIsOverflowing(strip, items);
  useSlidingTabs(strip, items);
  useShortcut("close-tab", () => closeTabInFocus(store));
  useShortcut("rename-item", () => {
    // Where the sidebar lists the conversations, their titles are written there.
    if (!document.querySelector("[data-riziro-navigation-item=session]")) setRenamedTabId(activeTabId);
  });

  // Editing a title puts a field in place of the tab's button, so the element is looked up again
  // when renaming starts or ends.
  useEffect(() => {
    const active =
      activeItemId && document.getElementById(`tab-${activeItemId}`)?.closest<HTMLElement>("[data-tab-id]");
    // What keepInView returns becomes the effect's clean-up, which React runs before the next
    // lookup and on unmounting.
    return active ? keepInView(strip.current!, active) : undefined;
    // A window that becomes narrow gets the tabs from beside the conversations too, in front of this one.
  }, [activeItemId, renamedTabId, hasRightSurface]);

  // The object depends on the store alone and so stays the same between renders; a new one each
  // time would redraw every memoised TabItem. The commands must therefore read changing state from
  // the store: a captured items or activeTabId would go stale.
  const commands = useMemo<TabBarCommands>(
    () => ({
      activate: (tab) => chooseTab(store, tab),
      // The survivor comes to the front before anything closes, and only if the active tab is
      // among those to go. Closing a and c with survivor b while a is active first activates b;
      // while d is active, d stays in front.
      close(tabIds, survivor) {
        if (survivor && tabIds.includes(store.get(activeTabIdAtom) ?? "")) activateTab(store, survivor);
        closeTabsHere(store, tabIds);
      },
      rename: ({ id }) => setRenamedTabId(id),
      // Focus goes back to the tab only when a key ended the editing; otherwise it stays where the
      // person has put it. flushSync puts the button back into the document before focusTab looks
      // for it.
      endRenaming({ id }, isByKey) {
        if (!isByKey) return setRenamedTabId(null);
        flushSync(() => setRenamedTabId(null));
        focusTab(id);
      },
      move: ({ id }, place) => moveTo(store, id, place),
      detach: (tab) => isSessionTab(tab) && void moveToNewWindow(store, tab),
      returnToMain: (tab) => isSessionTab(tab) && void moveToMainWindow(store, tab),
      moveToRight: (tab) => moveToRight(store, tab),
      pair: ({ id }) => dropIntoSplit(store, id, "right"),
      // Moves are written to the store while the drag still goes on, so the starting place is
      // noted first and cancelling moves the tab back there. For a pair, the dragged tab is the
      // one whose id the item bears, so the lookup finds the pair.
      drag(dragged, press) {
        const { id } = dragged;
        const start = store.get(tabBarItemsAtom).findIndex((item) => item.id === id);
        followTabDrag(press.nativeEvent, {
          strip: strip.current!,
          tab: press.currentTarget,
          moveTo: (place) => moveTo(store, id, place),
          cancel: () => moveTo(store, id, start),
          dropOutside: (x, y) => isSessionTab(dragged) && void dropOutside(store, dragged, x, y),
          below: dropPlaceOf(store, dragged),
        });
      },
    }),
    [store],
  );

  // Only a key pressed on a tab's own button counts. From any other element findIndex gives -1,
  // there is no item, and the key keeps its usual effect.
  function onKeyDown(event: KeyboardEvent): void {
    const place = items.findIndex(({ id }) => (event.target as Element).id === `tab-${id}`);
    const item = items[place];
    if (!item || event.altKey || event.metaKey) return;
    const target = { ArrowLeft: place - 1, ArrowRight: place + 1, Home: 0, End: items.length - 1 }[event.key];
    // Compared with undefined because 0 is a valid place. Only focus wraps round: with four items,
    // ArrowRight on the last gives 4 % 4 = 0, the first, and ArrowLeft on the first gives -1,
    // which at() reads as the last. A move passes its target on unwrapped.
    if (target !== undefined) {
      event.preventDefault();
      if (event.ctrlKey && event.shiftKey) moveTo(store, item.id, target);
      else focusTab(items.at(target % items.length)!.id);
    } else if (event.key === "Delete" && !event.ctrlKey) {
      event.preventDefault();
      // For a pair these are both tabs.
      closeTabsHere(store, item.tabIds);
    }
  }

  // The assertion holds for the id of an item, since the items are built from this same list of
  // tabs.
  const tabOf = (id: string): TabRecord => tabs.find((tab) => tab.id === id)!;
  // With no active item in the strip the first one takes the stop. Otherwise every tab would have
  // tabIndex -1 and the Tab key would pass them all by.
  const stopId = activeItemId ?? items[0]?.id;
  return (
    <div className="flex h-10 shrink-0 items-center gap-1 border-b border-border px-1">
      <div
        ref={strip}
        role="tablist"
        aria-label="标签页"
        data-tab-surface="main"
        onKeyDown={onKeyDown}
        onClickCapture={holdTabWidth}
        onPointerLeave={({ currentTarget }) => currentTarget.style.removeProperty("--held-tab-width")}
        // A wheel that only turns up and down moves the strip too.
        onWheel={({ deltaX, deltaY, currentTarget }) => deltaX === 0 && (currentTarget.scrollLeft += deltaY)}
        className="relative flex min-w-0 flex-1 scrollbar-none gap-1 overflow-x-auto data-tab-drop-active:rounded-md data-tab-drop-active:bg-primary/10 data-tab-drop-active:outline data-tab-drop-active:-outline-offset-1 data-tab-drop-active:outline-primary data-tab-drop-active:outline-dashed"
      >
        {items.map(({ id, tabIds, group }) =>
          group ? (
            <SplitGroupTab
              key={id}
              id={id}
              group={group}
              isActive={id === activeItemId}
              isStop={id === stopId}
              {...closeCandidates(items, id)}
              onActivate={() => activateTab(store, tabOf(group.focusedTabId))}
              onDissolve={() => dissolveSplitGroup(store, group)}
              onClose={() => closeTabsHere(store, tabIds)}
              onCloseMany={(closed) => commands.close(closed, tabOf(group.focusedTabId))}
              onDragStart={(press) => commands.drag(tabOf(id), press)}
            />
          ) : (
            <TabItem
              key={id}
              tab={tabOf(id)}
              isActive={id === activeItemId}
              isStop={id === stopId}
              isRenaming={id === renamedTabId}
              commands={commands}
            />
          ),
        )}
      </div>
      {isOverflowing && (
        <Menu align="end" trigger={<IconButton label="所有标签页" icon={<ChevronDown />} />}>
          <MenuChoice
            value={activeTabId ?? ""}
            options={tabs.map((tab) => ({
              value: tab.id,
              label: tab.title,
              icon: <TabKindIcon tab={tab} />,
              trailing: isSessionTab(tab) && <SessionMarks type={tab.type} sessionId={tab.sessionId} />,
            }))}
            onChange={(chosen) => activateTab(store, tabOf(chosen))}
          />
        </Menu>
      )}
      <TabTools />
    </div>
  );
}

/**
 * A place counts items, not tabs: in a, (b, c), d the place of d is 2. The items are read at the
 * moment of the move, so a callback made earlier still counts against the bar as it is now.
 */
function moveTo(store: Store, itemId: string, place: number): void {
  store.set(tabsAtom, (tabs) => moveItem(tabs, itemId, place, store.get(tabBarItemsAtom)));
}

/** As long as the pointer stays, the next tab's button to close it comes to stand where the last one was. */
function holdTabWidth({ target, detail, currentTarget }: MouseEvent<HTMLElement>): void {
  // A click made with the keyboard has detail 0 and holds nothing. This runs in the capture phase,
  // before the button's own handler closes the tab, so the tab can still be measured. If the tabs
  // have shrunk to 140px, the rest keep 140px as their basis instead of growing towards 200px.
  const isClosing = detail > 0 && (target as Element).closest("[data-presses=each]") !== null;
  const tab = isClosing && (target as Element).closest<HTMLElement>("[data-tab-id]");
  if (tab) currentTarget.style.setProperty("--held-tab-width", `${tab.offsetWidth}px`);
}

function focusTab(tabId: string): void {
  document.getElementById(`tab-${tabId}`)?.focus();
}
