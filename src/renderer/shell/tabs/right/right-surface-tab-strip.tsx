import { useAtomValue, useStore } from "jotai";
import { X } from "lucide-react";
import { useEffect, useRef, type KeyboardEvent, type PointerEvent } from "react";
import { activateTab, moveRightSurfaceTab, rightSurfaceTabsAtom, type TabRecord } from "../../../state";
import { IconButton } from "../../../ui/icon-button";
import { ContextMenu, MenuDivider, MenuItem } from "../../../ui/menu";
import { Tooltip } from "../../../ui/tooltip";
import { TabTypeIcon } from "../bar/tab-type-icon";
import { closeTabsHere, moveToMain } from "../keep-focus";
import { followRightTabDrag } from "./right-tab-drag";

/** The tabs of the right surface, of which one is seen. */
export function RightSurfaceTabStrip({ selectedId }: { selectedId: string }) {
  const store = useStore();
  const tabs = useAtomValue(rightSurfaceTabsAtom);
  const strip = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const selected = strip.current!.querySelector("[data-selected]");
    selected?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, [selectedId]);

  function onKeyDown(event: KeyboardEvent): void {
    const buttons = [...strip.current!.querySelectorAll<HTMLElement>("[aria-pressed]")];
    const place = buttons.indexOf(event.target as HTMLElement);
    const tab = tabs[place];
    if (!tab || event.altKey || event.metaKey) return;
    const target = { ArrowLeft: place - 1, ArrowRight: place + 1, Home: 0, End: tabs.length - 1 }[event.key];
    if (target !== undefined) {
      event.preventDefault();
      if (event.ctrlKey && event.shiftKey) moveRightSurfaceTab(store, tab.id, target);
      else buttons.at(target % buttons.length)!.focus();
    } else if (event.key === "Delete" && !event.ctrlKey) {
      event.preventDefault();
      closeTabsHere(store, [tab.id]);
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
  drag(press: PointerEvent<HTMLElement>): void;
}

function RightTab({ tab, isSelected, drag }: RightTabProps) {
  const store = useStore();
  const close = () => closeTabsHere(store, [tab.id]);
  const item = (
    <div
      data-right-tab-id={tab.id}
      data-selected={isSelected || undefined}
      role="presentation"
      onPointerDown={(event) => event.button === 0 && event.pointerType === "mouse" && drag(event)}
      onMouseDown={(event) => event.button === 1 && event.preventDefault()}
      onMouseUp={(event) => event.button === 1 && event.preventDefault()}
      onAuxClick={(event) => event.button === 1 && close()}
      className={`group flex h-7 max-w-40 shrink-0 items-center rounded-md text-control transition-colors data-tab-dragging:cursor-grabbing data-tab-dragging:opacity-40 ${
        isSelected ? "bg-selected" : "text-muted-foreground hover:bg-hover hover:text-foreground"
      }`}
    >
      <Tooltip text={tab.filePath ?? tab.title} side="bottom">
        <button
          type="button"
          aria-pressed={isSelected}
          tabIndex={isSelected ? 0 : -1}
          onClick={() => activateTab(store, tab)}
          className="flex h-full min-w-0 flex-1 items-center gap-1.5 rounded-md pr-1 pl-2 focus-visible:-outline-offset-2"
        >
          <TabTypeIcon tab={tab} />
          <span className="min-w-0 flex-1 py-2 text-left one-line">{tab.title}</span>
        </button>
      </Tooltip>
      <span
        data-right-tab-close
        onPointerDown={(event) => event.stopPropagation()}
        className={`mr-0.5 flex transition-opacity group-hover:opacity-100 ${isSelected ? "opacity-60" : "opacity-0"}`}
      >
        <IconButton size="small" tabIndex={-1} label={`关闭 ${tab.title}`} icon={<X />} onClick={close} />
      </span>
    </div>
  );
  return (
    <ContextMenu trigger={item}>
      <MenuItem onSelect={() => moveToMain(store, tab.id)}>移到主区</MenuItem>
      <MenuDivider />
      <MenuItem onSelect={close}>关闭</MenuItem>
    </ContextMenu>
  );
}
