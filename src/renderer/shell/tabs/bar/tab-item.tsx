/*
 * Draws one single tab of the strip with its preview and context menu, or a field in its place
 * while its title is edited. The bar decides which tab is active, is the Tab stop or is being
 * renamed; the tab reads its own title and status from shared state. Whatever the person does goes
 * to the commands object, which changes the store. A tab of type scratch cannot be dragged and has
 * no button to close it.
 */
import { useAtomValue, useStore } from "jotai";
import { X } from "lucide-react";
import { memo, useRef } from "react";
import { ActionItems } from "../../../controls/actions";
import { IconButton } from "../../../ui/icon-button";
import { ContextMenu } from "../../../ui/menu";
import { Tooltip } from "../../../ui/tooltip";
import { useSessionPreview } from "../../preview/session-preview";
import { canLeaveAtom, isMainWindowAtom, isSessionTab, useTabTitle, type TabRecord } from "../../../state";
import { canPair } from "../split/tab-drop";
import { TitleText } from "../../title-text";
import { WorkspaceName } from "../../workspace-name";
import { tabActions, type TabBarCommands } from "../tab-actions";
import { renameSession } from "./rename-session";
import { StatusMark, useTabStatus } from "./status-mark";
import { tabBarItemsAtom } from "./tab-bar-items";
import { closeCandidates } from "./tab-order";
import { TabKindIcon } from "../tab-kinds";
import { TitleField } from "./title-field";

/** Two clicks on a title that follow each other this closely are meant for the title. */
const doubleClickMs = 320;

interface TabItemProps {
  tab: TabRecord;
  isActive: boolean;
  /** The one tab that the Tab key reaches; the arrows lead to the others. */
  isStop: boolean;
  /**
   * Has an effect on session tabs only; any other tab keeps its button.
   */
  isRenaming: boolean;
  /**
   * Must stay the same object between renders, else memo below saves nothing.
   */
  commands: TabBarCommands;
}

/** One of many: it is drawn only when it changes itself. */
export const TabItem = memo(function TabItem({ tab, isActive, isStop, isRenaming, commands }: TabItemProps) {
  // The time of the last click on the title that may still become the first of two. With -Infinity
  // the distance to any click is infinite, so none counts as a second. A ref will do, as nothing
  // drawn depends on it.
  const lastTitleClick = useRef(-Infinity);
  const store = useStore();
  const isSession = isSessionTab(tab);
  const title = useTabTitle(tab);
  const isMovable = tab.type !== "scratch";
  const status = useTabStatus(tab.type, tab.sessionId);
  // The hook runs for every tab, so one that is no session passes a type to fill the field and has
  // its preview disabled. The Tooltip below is switched the opposite way by the same flag, so the
  // two do not show together.
  const preview = useSessionPreview(
    { type: isSession ? tab.type : "chat", id: tab.sessionId, title: tab.title },
    { side: "bottom", isDisabled: !isSession || isActive },
  );

  // The wrapper keeps data-tab-id, because a drag of another tab counts the elements that bear it
  // to find its place. This return has to stay below the hooks.
  if (isRenaming && isSession) {
    return (
      <div data-tab-id={tab.id} className="w-50 shrink-0">
        <TitleField
          title={tab.title}
          save={(title) => renameSession(store, tab.type, tab.sessionId, title)}
          onEnd={(isByKey) => commands.endRenaming(tab, isByKey)}
        />
      </div>
    );
  }

  const button = (
    <button
      {...preview.anchor}
      type="button"
      role="tab"
      id={`tab-${tab.id}`}
      aria-selected={isActive}
      aria-controls="tab-content"
      aria-keyshortcuts={isMovable ? "Delete" : undefined}
      tabIndex={isStop ? 0 : -1}
      onClick={(event) => {
        // A click from the keyboard has detail 0, so pressing Enter twice activates the tab and
        // does not rename it.
        const isOnTitle = event.detail > 0 && (event.target as Element).matches(".one-line");
        const isSecond = isOnTitle && event.timeStamp - lastTitleClick.current < doubleClickMs;
        // Clicks at 1000 and 1200 ms are a pair: the second renames, and the reset keeps a third
        // from counting as another second. Clicks at 1000 and 1400 ms both activate, and the one
        // at 1400 can begin a new pair.
        lastTitleClick.current = isOnTitle && !isSecond ? event.timeStamp : -Infinity;
        // The first click activates at once and does not wait to see whether a second follows.
        if (isSecond && isSession) commands.rename(tab);
        else commands.activate(tab);
      }}
      className="flex h-full min-w-0 flex-1 items-center gap-1.5 rounded-md px-2.5 text-control focus-visible:-outline-offset-2"
    >
      <span className="grid size-4 shrink-0 place-items-center">
        {isSession && status !== "idle" ? <StatusMark type={tab.type} status={status} /> : <TabKindIcon tab={tab} />}
      </span>
      {/* The workspace is named only beside a title that is whole: else it wraps, out of sight. */}
      <span className="flex h-8 min-w-0 flex-1 flex-wrap content-start items-center gap-x-1.5 overflow-hidden">
        <span className="flex h-8 max-w-full flex-auto items-center">
          <TitleText title={title} className="flex-1 py-2 text-left" />
        </span>
        <WorkspaceName
          sessionId={tab.sessionId}
          className="hidden max-w-max shrink-0 grow-1000 basis-10 @min-[190px]:block"
        />
      </span>
    </button>
  );
  // Conditions that do not hold leave false in the list, which the filter drops before joining.
  const skinHooks = [
    isActive ? "topbar-tab-active topbar-tab-focused" : "topbar-tab-inactive",
    status !== "idle" && `topbar-tab-status-${status}`,
    tab.type === "scratch" && "topbar-tab-scratch",
  ]
    .filter(Boolean)
    .join(" ");
  // Session tabs start from the held width, or 200px without one, and shrink together down to
  // their minimum; other tabs keep their size. The wrapper of the close button stops pointerdown,
  // so that pressing it does not begin a drag.
  const item = (
    <div
      data-tab-id={tab.id}
      data-active={isActive || undefined}
      role="presentation"
      // A finger scrolls the strip, and a pen is never quite still when it taps.
      onPointerDown={(event) =>
        event.button === 0 && event.pointerType === "mouse" && isMovable && commands.drag(tab, event)
      }
      // The middle button would begin to scroll, and on Linux paste into the composer when it is let go.
      onMouseDown={(event) => event.button === 1 && event.preventDefault()}
      onMouseUp={(event) => event.button === 1 && event.preventDefault()}
      onAuxClick={(event) => event.button === 1 && commands.close([tab.id])}
      className={`${skinHooks} group relative flex h-8 items-center rounded-md transition-colors data-tab-dragging:z-10 data-tab-dragging:bg-popover data-tab-dragging:shadow-floating ${
        isSession ? "@container min-w-32 flex-[0_1_var(--held-tab-width,200px)]" : "max-w-50 shrink-0"
      } ${isActive ? "bg-selected" : "bg-foreground/3 text-muted-foreground hover:bg-hover hover:text-foreground"}`}
    >
      <Tooltip side="bottom" isDisabled={!preview.isDisabled}>
        {button}
      </Tooltip>
      {preview.panel}
      {isMovable && (
        // A list of tabs holds nothing else. The Delete key and the menu close them too.
        <span
          aria-hidden
          className={`mr-1 ${isActive ? "flex" : "hidden group-hover:flex"}`}
          onPointerDown={(event) => event.stopPropagation()}
        >
          <IconButton
            size="small"
            data-presses="each"
            tabIndex={-1}
            label={`关闭 ${title}`}
            icon={<X />}
            onClick={() => commands.close([tab.id])}
          />
        </span>
      )}
    </div>
  );

  return (
    <ContextMenu trigger={item}>
      <OpenTabMenu tab={tab} isActive={isActive} commands={commands} />
    </ContextMenu>
  );
});

/**
 * Reads the list of items here and not in TabItem, so a change to other tabs does not redraw the
 * tab itself.
 */
function OpenTabMenu({ tab, isActive, commands }: Pick<TabItemProps, "tab" | "isActive" | "commands">) {
  const store = useStore();
  const items = useAtomValue(tabBarItemsAtom);
  // Counted in items, a pair as one. For the first item, previous is undefined.
  const place = items.findIndex(({ id }) => id === tab.id);
  const subject = {
    tab,
    place,
    previous: items[place - 1],
    ...closeCandidates(items, tab.id),
    // This tab is named as the survivor: if the active tab is among those closed, this one comes
    // to the front.
    closeMany: (tabIds: readonly string[]) => commands.close(tabIds, tab),
    isMainWindow: useAtomValue(isMainWindowAtom),
    canLeave: useAtomValue(canLeaveAtom),
    canPair: canPair(store, tab, "right"),
    commands,
  };
  // The bar's shortcut for renaming acts on the active tab, so keys are shown in that tab's menu
  // alone.
  return <ActionItems actions={tabActions} subject={subject} showsKeys={isActive} />;
}
