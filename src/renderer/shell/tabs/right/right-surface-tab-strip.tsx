/*
 * Draws the tabs of the right surface as a toolbar, with the file panel, when it stands among
 * them, as the first button. The keys are handled once, on the strip, which reads its buttons from
 * the DOM; a mouse press on a tab goes to followRightTabDrag. The file panel is not in the list of
 * tabs, so a place among the buttons and a place among the tabs differ by one while it is there.
 */
import { useAtomValue, useStore } from "jotai";
import { FolderTree } from "lucide-react";
import { useEffect, useRef, type KeyboardEvent, type PointerEvent } from "react";
import { legiblePath } from "../../../lib/display-path";
import { moveRightSurfaceTab, rightSurfaceTabsAtom, useTabTitle, type TabRecord } from "../../../state";
import { ActionItems } from "../../../controls/actions";
import { ContextMenu } from "../../../ui/menu";
import { TabKindIcon } from "../tab-kinds";
import { chooseTab, closeTabsHere, keepFocus, moveToMain } from "../keep-focus";
import { keepInView } from "../keep-in-view";
import { rightTabActions } from "../tab-actions";
import { closeFilePanel, filePanelKey, isFilePanelAmongTabsAtom, showFilePanel } from "./file-panel-place";
import { followRightTabDrag } from "./right-tab-drag";
import { StripTab } from "./strip-tab";

/** The tabs of the right surface, of which one is seen. */
export function RightSurfaceTabStrip({ selectedId }: { selectedId: string }) {
  const store = useStore();
  const tabs = useAtomValue(rightSurfaceTabsAtom);
  const hasFilePanel = useAtomValue(isFilePanelAmongTabsAtom);
  const strip = useRef<HTMLDivElement>(null);
  // A page of the browser is selected a moment before its tab is there.
  const isThere = selectedId === filePanelKey || tabs.some(({ id }) => id === selectedId);
  // Runs again once a late tab has arrived. What keepInView returns is the cleanup, so the tab
  // selected before is no longer observed.
  useEffect(() => {
    const selected = isThere && strip.current!.querySelector<HTMLElement>("[data-selected]");
    return selected ? keepInView(strip.current!, selected) : undefined;
  }, [selectedId, isThere]);

  function onKeyDown(event: KeyboardEvent): void {
    const buttons = [...strip.current!.querySelectorAll<HTMLElement>("[aria-pressed]")];
    const place = buttons.indexOf(event.target as HTMLElement);
    // A key pressed on something in the strip that is no such button gives -1 and is left alone.
    if (place < 0 || event.altKey || event.metaKey) return;
    // One while the file panel has its button, else zero. Taken off the panel's own place it gives
    // -1, where there is no tab, and so the panel can be closed but not moved.
    const before = buttons.length - tabs.length;
    const tab = tabs[place - before];
    const target = { ArrowLeft: place - 1, ArrowRight: place + 1, Home: 0, End: buttons.length - 1 }[event.key];
    // Compared with undefined, for Home gives 0 and must count.
    if (target !== undefined) {
      event.preventDefault();
      // Only Ctrl and Shift together move the tab; otherwise just the focus goes on, and nothing
      // is selected. It wraps at both ends: with three buttons, 3 % 3 is 0, and -1 % 3 is -1,
      // which at() takes as the last.
      if (!event.ctrlKey || !event.shiftKey) buttons.at(target % buttons.length)!.focus();
      else if (tab) moveRightSurfaceTab(store, tab.id, target - before);
    } else if (event.key === "Delete" && !event.ctrlKey) {
      event.preventDefault();
      if (tab) closeTabsHere(store, [tab.id]);
      else keepFocus(() => closeFilePanel(store));
    }
  }

  return (
    <div className="flex h-9 shrink-0 items-center border-b border-border px-1">
      <div
        ref={strip}
        role="toolbar"
        aria-label="右侧工作区"
        data-tab-surface="right"
        onKeyDown={onKeyDown}
        onWheel={({ deltaX, deltaY, currentTarget }) => deltaX === 0 && (currentTarget.scrollLeft += deltaY)}
        className="relative flex min-w-0 flex-1 scrollbar-none gap-1 overflow-x-auto"
      >
        {hasFilePanel && (
          <StripTab
            icon={<FolderTree aria-hidden className="size-4 shrink-0 text-muted-foreground" />}
            title="文件"
            isSelected={selectedId === filePanelKey}
            onSelect={() => showFilePanel(store)}
            onClose={() => keepFocus(() => closeFilePanel(store))}
          />
        )}
        {tabs.map((tab) => (
          <RightTab
            key={tab.id}
            tab={tab}
            isSelected={tab.id === selectedId}
            drag={(press) =>
              followRightTabDrag(press.nativeEvent, {
                strip: strip.current!,
                tab: press.currentTarget,
                onMoveToMain: () => moveToMain(store, tab.id),
                onReorder: (place) => moveRightSurfaceTab(store, tab.id, place),
              })
            }
          />
        ))}
        <span data-right-tab-drop-indicator hidden className="absolute inset-y-0.5 w-0.5 rounded-full bg-primary" />
      </div>
    </div>
  );
}

interface RightTabProps {
  tab: TabRecord;
  isSelected: boolean;
  /**
   * Called for the main button of a mouse only, so touch and pen begin no drag.
   */
  drag(press: PointerEvent<HTMLElement>): void;
}

/**
 * A component of its own, because useTabTitle is a hook and could not be called in the strip's
 * loop, whose length changes.
 */
function RightTab({ tab, isSelected, drag }: RightTabProps) {
  const store = useStore();
  const close = () => closeTabsHere(store, [tab.id]);
  const item = (
    <StripTab
      data-right-tab-id={tab.id}
      icon={<TabKindIcon tab={tab} />}
      title={useTabTitle(tab)}
      tooltip={legiblePath(tab.filePath ?? tab.title)}
      isSelected={isSelected}
      onSelect={() => chooseTab(store, tab)}
      onClose={close}
      onPointerDown={(event) => event.button === 0 && event.pointerType === "mouse" && drag(event)}
    />
  );
  return (
    <ContextMenu trigger={item}>
      <ActionItems actions={rightTabActions} subject={{ store, tab }} />
    </ContextMenu>
  );
}
