import { useAtomValue, useStore } from "jotai";
import { X } from "lucide-react";
import { useEffect, useRef } from "react";
import { activateTab, closeTabsOf, rightSurfaceTabsAtom, type TabRecord } from "../../../state";
import { IconButton } from "../../../ui/icon-button";
import { ContextMenu, MenuItem } from "../../../ui/menu";
import { Tooltip } from "../../../ui/tooltip";
import { TabTypeIcon } from "../bar/tab-type-icon";

/** The tabs of the right surface, of which one is seen. */
export function RightSurfaceTabStrip({ selectedId }: { selectedId: string }) {
  const tabs = useAtomValue(rightSurfaceTabsAtom);
  const strip = useRef<HTMLDivElement>(null);
  useEffect(() => {
    const selected = strip.current!.querySelector("[data-selected]");
    selected?.scrollIntoView({ block: "nearest", inline: "nearest" });
  }, [selectedId]);
  return (
    <div className="flex h-9 shrink-0 items-center border-b border-border px-1">
      <div
        ref={strip}
        role="toolbar"
        aria-label="右侧工作区"
        data-tab-surface="right"
        onWheel={({ deltaX, deltaY, currentTarget }) => deltaX === 0 && (currentTarget.scrollLeft += deltaY)}
        className="relative flex min-w-0 flex-1 scrollbar-none gap-1 overflow-x-auto"
      >
        {tabs.map((tab) => (
          <RightTab key={tab.id} tab={tab} isSelected={tab.id === selectedId} />
        ))}
      </div>
    </div>
  );
}

function RightTab({ tab, isSelected }: { tab: TabRecord; isSelected: boolean }) {
  const store = useStore();
  const close = () => closeTabsOf(store, [tab.id]);
  const item = (
    <div
      data-right-tab-id={tab.id}
      data-selected={isSelected || undefined}
      role="presentation"
      onMouseDown={(event) => event.button === 1 && event.preventDefault()}
      onMouseUp={(event) => event.button === 1 && event.preventDefault()}
      onAuxClick={(event) => event.button === 1 && close()}
      className={`group flex h-7 max-w-40 shrink-0 items-center rounded-md text-control transition-colors ${
        isSelected ? "bg-selected" : "text-muted-foreground hover:bg-hover hover:text-foreground"
      }`}
    >
      <Tooltip text={tab.filePath ?? tab.title} side="bottom">
        <button
          type="button"
          aria-pressed={isSelected}
          onClick={() => activateTab(store, tab)}
          className="flex h-full min-w-0 flex-1 items-center gap-1.5 rounded-md pr-1 pl-2 focus-visible:-outline-offset-2"
        >
          <TabTypeIcon tab={tab} />
          <span className="min-w-0 flex-1 py-2 text-left one-line">{tab.title}</span>
        </button>
      </Tooltip>
      <span
        data-right-tab-close
        className={`mr-0.5 transition-opacity group-hover:opacity-100 focus-within:opacity-100 ${isSelected ? "opacity-60" : "opacity-0"}`}
      >
        <IconButton size="small" label={`关闭 ${tab.title}`} icon={<X />} onClick={close} />
      </span>
    </div>
  );
  return (
    <ContextMenu trigger={item}>
      <MenuItem onSelect={close}>关闭</MenuItem>
    </ContextMenu>
  );
}
