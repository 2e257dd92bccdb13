import { useAtomValue, useStore } from "jotai";
import { ChevronDown } from "lucide-react";
import { useEffect, useMemo, useRef, useState, type KeyboardEvent } from "react";
import { flushSync } from "react-dom";
import { AgentToolbar, FilePanelButton } from "../../../conversation/agent";
import { ChatToolbar } from "../../../conversation/chat";
import { IconButton } from "../../../ui/icon-button";
import { Menu, MenuChoice } from "../../../ui/menu";
import { useShortcut } from "../../../state/keys";
import {
  activateTab,
  activeTabIdAtom,
  closeTabsOf,
  dropOutside,
  isSessionTab,
  mainSurfaceTabsAtom,
  moveToMainWindow,
  moveToNewWindow,
  tabsAtom,
  type Store,
} from "../../../state";
import { ConfirmReadButton } from "./confirm-read-button";
import { useSlidingTabs } from "./sliding-tabs";
import { followTabDrag } from "./tab-drag";
import { TabItem, type TabActions } from "./tab-item";
import { moveTab } from "./tab-order";
import { useIsOverflowing } from "./use-is-overflowing";

/** The open tabs. Where they do not fit the strip scrolls, and a menu lists all of them. */
export function TabBar() {
  const store = useStore();
  const tabs = useAtomValue(mainSurfaceTabsAtom);
  const activeTabId = useAtomValue(activeTabIdAtom);
  const [renamedTabId, setRenamedTabId] = useState<string | null>(null);
  const strip = useRef<HTMLDivElement>(null);
  const isOverflowing = useIsOverflowing(strip, tabs);
  useSlidingTabs(strip, tabs);
  useShortcut("close-tab", () => activeTabId && closeTabsOf(store, [activeTabId]));
  useShortcut("rename-item", () => {
    // Where the sidebar lists the conversations, their titles are written there.
    if (!document.querySelector("[data-riziro-navigation-item=session]")) setRenamedTabId(activeTabId);
  });

  useEffect(() => {
    const active = activeTabId && document.getElementById(`tab-${activeTabId}`);
    if (!active) return;
    // It tells of the first size too. The whole tab comes into view, with its close button.
    const sizes = new ResizeObserver(() =>
      active.closest("[data-tab-id]")?.scrollIntoView({ block: "nearest", inline: "nearest" }),
    );
    sizes.observe(strip.current!);
    return () => sizes.disconnect();
  }, [activeTabId, renamedTabId]);

  const actions = useMemo<TabActions>(
    () => ({
      activate: (tab) => activateTab(store, tab),
      close(tabIds, survivor) {
        if (survivor && tabIds.includes(store.get(activeTabIdAtom) ?? "")) activateTab(store, survivor);
        closeTabsOf(store, tabIds);
      },
      rename: ({ id }) => setRenamedTabId(id),
      endRenaming({ id }, isByKey) {
        if (!isByKey) return setRenamedTabId(null);
        flushSync(() => setRenamedTabId(null));
        focusTab(id);
      },
      move: ({ id }, place) => moveTo(store, id, place),
      detach: (tab) => isSessionTab(tab) && void moveToNewWindow(store, tab),
      returnToMain: (tab) => isSessionTab(tab) && void moveToMainWindow(store, tab),
      drag(dragged, press) {
        const { id } = dragged;
        const start = store.get(mainSurfaceTabsAtom).findIndex((tab) => tab.id === id);
        followTabDrag(press.nativeEvent, {
          strip: strip.current!,
          tab: press.currentTarget,
          moveTo: (place) => moveTo(store, id, place),
          cancel: () => moveTo(store, id, start),
          dropOutside: (x, y) => isSessionTab(dragged) && void dropOutside(store, dragged, x, y),
        });
      },
    }),
    [store],
  );

  function onKeyDown(event: KeyboardEvent): void {
    const place = tabs.findIndex(({ id }) => (event.target as Element).id === `tab-${id}`);
    const tab = tabs[place];
    if (!tab || event.altKey || event.metaKey) return;
    const target = { ArrowLeft: place - 1, ArrowRight: place + 1, Home: 0, End: tabs.length - 1 }[event.key];
    if (target !== undefined) {
      event.preventDefault();
      if (event.ctrlKey && event.shiftKey) moveTo(store, tab.id, target);
      else focusTab(tabs.at(target % tabs.length)!.id);
    } else if (event.key === "Delete" && !event.ctrlKey) {
      event.preventDefault();
      closeTabsOf(store, [tab.id]);
      focusTab(store.get(activeTabIdAtom));
    }
  }

  const activeTab = tabs.find(({ id }) => id === activeTabId);
  const stopId = (activeTab ?? tabs[0])?.id;
  return (
    <div className="flex h-10 shrink-0 items-center gap-1 border-b border-border px-1">
      <div
        ref={strip}
        role="tablist"
        aria-label="标签页"
        data-tab-surface="main"
        onKeyDown={onKeyDown}
        // A wheel that only turns up and down moves the strip too.
        onWheel={({ deltaX, deltaY, currentTarget }) => deltaX === 0 && (currentTarget.scrollLeft += deltaY)}
        className="relative flex min-w-0 flex-1 scrollbar-none gap-1 overflow-x-auto"
      >
        {tabs.map((tab) => (
          <TabItem
            key={tab.id}
            tab={tab}
            tabs={tabs}
            isActive={tab.id === activeTabId}
            isStop={tab.id === stopId}
            isRenaming={tab.id === renamedTabId}
            actions={actions}
          />
        ))}
      </div>
      {isOverflowing && (
        <Menu align="end" trigger={<IconButton label="所有标签页" icon={<ChevronDown />} />}>
          <MenuChoice
            value={activeTabId ?? ""}
            options={tabs.map(({ id, title }) => ({ value: id, label: title }))}
            onChange={(chosen) => activateTab(store, tabs.find(({ id }) => id === chosen) ?? null)}
          />
        </Menu>
      )}
      {activeTab?.type === "chat" && <ChatToolbar key={activeTab.id} conversationId={activeTab.sessionId} />}
      {activeTab?.type === "agent" && <ConfirmReadButton sessionId={activeTab.sessionId} />}
      {activeTab?.type === "agent" && <AgentToolbar key={activeTab.id} sessionId={activeTab.sessionId} />}
      {activeTab?.type === "agent" && <FilePanelButton sessionId={activeTab.sessionId} />}
    </div>
  );
}

function moveTo(store: Store, tabId: string, place: number): void {
  store.set(tabsAtom, (tabs) => moveTab(tabs, tabId, place, store.get(mainSurfaceTabsAtom)));
}

function focusTab(tabId: string | null): void {
  document.getElementById(`tab-${tabId}`)?.focus();
}
