/*
 * Draws a split pair as a single entry of the tab strip. Both tabs are looked up in the shared tab
 * list by the ids in the group, so a new title or a change of focus redraws the entry without new
 * props. Presses, clicks and menu choices change no state here: they run the callbacks that the
 * bar passes in. The strip finds the entry by its data-tab-id and the button by an id made from
 * the same value, so both must follow the ids of the bar's items.
 */
import { useAtomValue } from "jotai";
import { Columns2, Ungroup, X } from "lucide-react";
import type { PointerEvent } from "react";
import {
  activeTabIdAtom,
  browserSessionStatesAtom,
  isSessionTab,
  tabsAtom,
  type SplitGroup,
  type TabRecord,
} from "../../../state";
import { ActionItems } from "../../../controls/actions";
import { IconButton } from "../../../ui/icon-button";
import { ContextMenu } from "../../../ui/menu";
import { pairActions } from "../tab-actions";
import { StatusMark, useTabStatus } from "./status-mark";
import { TabKindIcon } from "../tab-kinds";

interface SplitGroupTabProps {
  /**
   * The id of whichever tab of the pair comes first in the strip, which may be the right one. It
   * is not an id of the group.
   */
  id: string;
  group: SplitGroup;
  isActive: boolean;
  /** The one tab that the Tab key reaches. */
  isStop: boolean;
  /**
   * Ids of tabs, not of items: another pair in the bar counts with both its tabs. This pair and
   * the scratch tab are left out by closeCandidates.
   */
  others: readonly string[];
  right: readonly string[];
  onActivate(): void;
  onDissolve(): void;
  onClose(): void;
  onCloseMany(tabIds: readonly string[]): void;
  onDragStart(press: PointerEvent<HTMLElement>): void;
}

/** Two tabs side by side, as one tab of the bar. */
export function SplitGroupTab({ id, group, isActive, isStop, others, right, ...actions }: SplitGroupTabProps) {
  const tabs = useAtomValue(tabsAtom);
  const activeTabId = useAtomValue(activeTabIdAtom);
  // An id that matches no tab gives undefined. The label and Side each have a text for such an
  // empty side, so the pair can be drawn half filled.
  const [leftTab, rightTab] = [group.leftTabId, group.rightTabId].map((tabId) => tabs.find((tab) => tab.id === tabId));
  const browsers = useAtomValue(browserSessionStatesAtom);
  // Sound belongs to a page, not to a tab: the session id leads to the browser's state, and
  // browserTabId picks the page in it. Where either lookup finds nothing, the label is the bare
  // title.
  const tabLabel = (tab: TabRecord | undefined) => {
    const page = browsers.get(tab?.sessionId ?? "")?.tabs.find(({ tabId }) => tabId === tab?.browserTabId);
    return `${tab?.title ?? "空栏"}${page?.audible ? "（正在发声）" : ""}`;
  };
  // Only the right id is compared, so the left side counts as focused whenever the right one is
  // not active, also while the whole pair is in the background.
  const isRightFocused = activeTabId === group.rightTabId;
  // The icon buttons stand beside the tab's button, because a button must not contain another.
  // Their wrapper stops pointerdown, else a press on them would also start a drag. A middle click
  // dissolves the pair and keeps both tabs, while on a single tab it closes.
  const item = (
    <div
      data-tab-id={id}
      data-tab-group="true"
      data-active={isActive || undefined}
      role="presentation"
      onPointerDown={(event) => event.button === 0 && event.pointerType === "mouse" && actions.onDragStart(event)}
      onMouseDown={(event) => event.button === 1 && event.preventDefault()}
      onMouseUp={(event) => event.button === 1 && event.preventDefault()}
      onAuxClick={(event) => event.button === 1 && actions.onDissolve()}
      className={`group relative flex h-8 max-w-100 min-w-38 flex-[0_1_300px] items-center rounded-md transition-colors data-tab-dragging:z-10 data-tab-dragging:bg-popover data-tab-dragging:shadow-floating ${
        isActive
          ? "topbar-tab-active topbar-tab-focused bg-selected"
          : "topbar-tab-inactive bg-foreground/3 text-muted-foreground hover:bg-hover hover:text-foreground"
      }`}
    >
      <button
        type="button"
        role="tab"
        id={`tab-${id}`}
        aria-label={`组合标签页：${tabLabel(leftTab)} 与 ${tabLabel(rightTab)}（左右双栏）`}
        aria-selected={isActive}
        aria-controls="tab-content"
        aria-keyshortcuts="Delete"
        tabIndex={isStop ? 0 : -1}
        onClick={actions.onActivate}
        className="flex h-full min-w-0 flex-1 items-center gap-1.5 rounded-md px-2.5 text-control focus-visible:-outline-offset-2"
      >
        <Columns2 aria-hidden className="size-4 shrink-0 text-muted-foreground" />
        <Side tab={leftTab} isFocused={!isRightFocused} />
        <span className="h-4 w-px shrink-0 bg-border" />
        <Side tab={rightTab} isFocused={isRightFocused} />
      </button>
      <span
        aria-hidden
        className={`mr-1 ${isActive ? "flex" : "hidden group-hover:flex"}`}
        onPointerDown={(event) => event.stopPropagation()}
      >
        <span className="hidden group-hover:flex">
          <IconButton
            size="small"
            tabIndex={-1}
            label="解散组合"
            tooltip="解散组合（两个标签都保留）"
            tooltipSide="bottom"
            icon={<Ungroup />}
            onClick={actions.onDissolve}
          />
        </span>
        <IconButton
          size="small"
          tabIndex={-1}
          label="关闭组合（关闭两个标签）"
          tooltip="关闭组合（两个标签都关闭）"
          tooltipSide="bottom"
          icon={<X />}
          onClick={actions.onClose}
        />
      </span>
    </div>
  );
  // The menu gets the same dissolve and close callbacks as the icon buttons, which are out of the
  // Tab order and hidden from screen readers.
  return (
    <ContextMenu trigger={item}>
      <ActionItems
        actions={pairActions}
        subject={{
          others,
          right,
          dissolve: actions.onDissolve,
          close: actions.onClose,
          closeMany: actions.onCloseMany,
        }}
      />
    </ContextMenu>
  );
}

function Side({ tab, isFocused }: { tab: TabRecord | undefined; isFocused: boolean }) {
  // A hook has to run on every render, so the status is read before the early return for a side
  // without a tab.
  const status = useTabStatus(tab?.type ?? "", tab?.sessionId ?? "");
  if (!tab)
    return <span className="min-w-0 flex-1 py-2 text-left text-muted-foreground italic one-line">选择会话…</span>;
  // StatusMark draws nothing for an idle session, and the title then takes its room.
  return (
    <span className="flex min-w-0 flex-1 items-center gap-1.5">
      <span className={`min-w-0 flex-1 py-2 text-left one-line ${isFocused ? "" : "text-muted-foreground"}`}>
        {tab.title}
      </span>
      {isSessionTab(tab) && <StatusMark type={tab.type} status={status} />}
      {tab.type === "browser" && <TabKindIcon tab={tab} />}
    </span>
  );
}
