/*
 * Draws the narrow column of buttons beside the list: the collapse toggle on top, a scrolling
 * middle part, and a fixed group with the settings at the bottom. The middle holds the buttons of
 * the main views and of plugins, and while the sidebar is collapsed also those for a new session,
 * search and the modes. State comes from shared atoms, and presses either write to them or call a
 * helper with the store. Main views go through a button that toggles the active page, while
 * buttons with a keyboard shortcut go through one that adds the keys to the tooltip.
 */
import { useAtom, useAtomValue, useSetAtom, useStore } from "jotai";
import { BookOpen, PanelLeftClose, PanelLeftOpen, Plus, Search, Settings } from "lucide-react";
import type { ComponentProps, ReactNode } from "react";
import { notePlace } from "../../lib/hands";
import { activeMainViewAtom, appModeAtom, openHere } from "../../state";
import { mainViews } from "../../views/main-views";
import { PluginPageButtons } from "../../views/plugins/plugin-page-buttons";
import { environmentNeedsAttentionAtom } from "../../state/environment";
import { openSettingsAtom } from "../../state/settings/settings-dialog";
import { updateAvailableAtom } from "../../state/updates";
import { userProfileAtom } from "../../state/user-profile";
import { UserAvatar } from "../../ui/user-avatar";
import { IconButton } from "../../ui/icon-button";
import { shortcutOf, type ShortcutId } from "../../state/keys";
import { CoreSwitcher } from "../core-switcher/core-switcher";
import { sessionKinds, sessionTypes } from "../session-kinds";
import { chooseMode } from "./mode-switcher";
import { newSession } from "./new-session";
import { enterMainView } from "./sidebar-navigation";
import { isListHiddenAtom, searchOpenAtom, sidebarCollapsedAtom } from "./sidebar-atoms";
import { CreditsBadge } from "./credits-badge";
import { RailScroller } from "./rail-scroller";
import { ProjectHoverMenu } from "./workspaces/project-hover-menu";

/** What can be reached whether the list is shown or not. */
export function Rail() {
  // Two conditions act together further down: this one decides whether the list's buttons are
  // drawn at all, and the next whether they come before or after the page buttons.
  const [isCollapsed, setIsCollapsed] = useAtom(sidebarCollapsedAtom);
  // A page that covers the list must not move the button that has opened it: the pointer is still there.
  const isHidden = useAtomValue(isListHiddenAtom);
  const setSearchOpen = useSetAtom(searchOpenAtom);
  const openSettings = useSetAtom(openSettingsAtom);
  const store = useStore();
  const mode = useAtomValue(appModeAtom);
  const needsAttention = useAtomValue(environmentNeedsAttentionAtom);
  const hasUpdate = useAtomValue(updateAvailableAtom);
  const profile = useAtomValue(userProfileAtom);
  const { modeName, noun } = sessionKinds[mode];
  // Built once and placed in one of two spots below, whose conditions exclude each other, so the
  // buttons and their tour marks cannot appear twice in the rail.
  const ofTheList = (
    <>
      <RailButton
        label={`新建 ${modeName} ${noun}`}
        hint={`新${noun}`}
        shortcut="new-session"
        icon={<Plus />}
        data-riziro-navigation-item="new-session"
        data-tour="new-session"
        onClick={() => void newSession(store)}
      />
      <RailButton
        label="搜索"
        hint="搜索会话"
        shortcut="global-search"
        icon={<Search />}
        onClick={() => setSearchOpen(true)}
      />
      <hr className="my-1 w-4.5 border-border" />
      <div data-tour="mode-switch" className="flex flex-col gap-1">
        {sessionTypes.map((type) => {
          const { icon: Icon, modeName: name } = sessionKinds[type];
          // Pressing the button of the current mode is possible too; aria-pressed marks it, and
          // chooseMode gets the type either way.
          const button = (
            <RailButton
              key={type}
              label={`切换到 ${name} 模式`}
              hint={`${name} 模式`}
              shortcut="toggle-mode"
              aria-pressed={type === mode}
              // The menu of the agent mode stands to the right.
              tooltipSide={type === "agent" ? "top" : "right"}
              icon={<Icon />}
              onClick={() => chooseMode(store, type)}
            />
          );
          // The wrapper needs the key as well, because React reads it from the outermost element
          // that the map returns.
          return type === "agent" ? <ProjectHoverMenu key={type}>{button}</ProjectHoverMenu> : button;
        })}
      </div>
    </>
  );
  return (
    <div data-riziro-rail className="flex w-12 shrink-0 flex-col items-center gap-1 py-1">
      <RailButton
        label={isCollapsed ? "展开侧边栏" : "收起侧边栏"}
        shortcut="toggle-sidebar"
        aria-expanded={!isCollapsed}
        icon={isCollapsed ? <PanelLeftOpen /> : <PanelLeftClose />}
        onClick={() => setIsCollapsed(!isCollapsed)}
      />
      <RailScroller>
        {isCollapsed && isHidden && ofTheList}
        {mainViews.map((view) => view.rail && <MainViewButton key={view.id} view={view} rail={view.rail} />)}
        {isCollapsed && !isHidden && (
          <>
            <hr className="my-1 w-4.5 border-border" />
            {ofTheList}
          </>
        )}
        <PluginPageButtons entry="sidebar" />
      </RailScroller>
      <CoreSwitcher />
      <CreditsBadge />
      <IconButton
        label="使用教程"
        tooltipSide="right"
        icon={<BookOpen />}
        onClick={() => openHere(store, { type: "tutorial" }, notePlace())}
      />
      <WithDot isShown={needsAttention || hasUpdate}>
        <RailButton
          label="打开设置"
          hint="设置"
          data-tour="settings"
          shortcut="open-settings"
          icon={profile.avatar ? <UserAvatar avatar={profile.avatar} size={24} /> : <Settings />}
          onClick={() => openSettings()}
        />
      </WithDot>
    </div>
  );
}

/**
 * Taken from the list itself, so a new entry in mainViews changes this type without an edit here.
 */
type MainView = (typeof mainViews)[number];

/** Opens a page in the place of the tabs; pressed again it leads back to them. */
function MainViewButton({ view, rail }: { view: MainView; rail: NonNullable<MainView["rail"]> }) {
  // Holds the id of the open page, or "conversations" when the tabs are to be seen.
  const [active, setActive] = useAtom(activeMainViewAtom);
  const mode = useAtomValue(appModeAtom);
  // A hook of the view's own, called ahead of the early return below so that the same hooks run in
  // each render, whatever the mode. The tooltip falls back to the label.
  const { label, tooltip = label, hasNews = false } = rail.useText();
  // The button counts as active for its own page, and also for an open page that has no rail entry
  // but shares this view's region.
  const shown = mainViews.find(({ id }) => id === active);
  // A page without a button of its own belongs to the one that has opened it.
  const isActive = shown === view || (shown?.rail === undefined && shown?.region === view.region);
  // A view bound to one mode has no button in the other modes.
  if (rail.onlyIn && rail.onlyIn !== mode) return null;
  return (
    <WithDot isShown={hasNews}>
      <IconButton
        label={label}
        tooltip={tooltip}
        tooltipSide="right"
        icon={<rail.icon />}
        aria-pressed={isActive}
        data-riziro-navigation-item={view.id}
        data-riziro-navigation-active={isActive || undefined}
        data-tour={view.id}
        onClick={({ detail: clicks, currentTarget }) => {
          // Both lines read active as it was when this was drawn, so the second still sees the
          // state before the press. A click made with Enter or Space has a detail of 0, while one
          // from a mouse counts from 1. Leaving a page by keyboard therefore moves no focus here:
          // active equals view.id then.
          setActive(active === view.id ? "conversations" : view.id);
          // Only who has come with the keyboard is led into the page.
          if (clicks === 0 && active !== view.id) enterMainView(view, currentTarget);
        }}
      />
    </WithDot>
  );
}

/** Says that something waits behind the button. */
function WithDot({ isShown, children }: { isShown: boolean; children: ReactNode }) {
  // The dot is hidden from screen readers and is placed relative to this span, which takes the
  // size of the button.
  return (
    <span className="relative flex">
      {children}
      {isShown && <span aria-hidden className="absolute top-1 right-1 size-1.5 rounded-full bg-primary" />}
    </span>
  );
}

/**
 * The hint replaces the label in the tooltip alone; the label stays the button's name.
 */
type RailButtonProps = ComponentProps<typeof IconButton> & { shortcut: ShortcutId; hint?: string };

function RailButton({ shortcut, hint, ...button }: RailButtonProps) {
  // The order matters: tooltipSide stands before the spread so that a caller can override it, as
  // the agent mode does with "top", and tooltip stands after it so that the keys are kept.
  return <IconButton tooltipSide="right" {...button} tooltip={withKeys(hint ?? button.label, shortcut)} />;
}

/**
 * With the label "设置" and the key text "Ctrl+K" the result is "设置 (Ctrl+K)"; a shortcut with an
 * empty text leaves the bare label.
 */
export function withKeys(label: string, shortcut: ShortcutId): string {
  const { text } = shortcutOf(shortcut);
  return text ? `${label} (${text})` : label;
}
