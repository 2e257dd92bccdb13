/*
 * Holds the menu entries for tabs of the bar, for pairs and for tabs of the right surface, as
 * tables of labels, conditions and what to run. The entries keep no state: all they need comes in
 * the subject. Those of the bar and of pairs work through functions the subject carries, while
 * those of the right surface are given the store and act on it directly.
 */
import type { PointerEvent } from "react";
import type { Action, ActionGroups } from "../../controls/actions";
import { isSessionTab, isWorkTab, openTerminal, scratchTabId, type Store, type TabRecord } from "../../state";
import { closeTabsHere, moveToMain } from "./keep-focus";
import type { TabBarItem } from "./bar/tab-bar-items";

export interface TabBarCommands {
  activate(tab: TabRecord): void;
  /** `survivor` is shown when the active tab is among the closed ones. */
  close(tabIds: readonly string[], survivor?: TabRecord): void;
  rename(tab: TabRecord): void;
  endRenaming(tab: TabRecord, isByKey: boolean): void;
  move(tab: TabRecord, place: number): void;
  /** Into a window of its own. */
  detach(tab: TabRecord): void;
  returnToMain(tab: TabRecord): void;
  drag(tab: TabRecord, press: PointerEvent<HTMLElement>): void;
  /** Beside its session. */
  moveToRight(tab: TabRecord): void;
  /** Beside the active tab. */
  pair(tab: TabRecord): void;
}

/** What closing the others, or those to the right, would close. */
interface CloseCandidates {
  others: readonly string[];
  right: readonly string[];
  closeMany(tabIds: readonly string[]): void;
}

/**
 * Asks only for the candidates and not for a tab, so the same entry serves tabActions and
 * pairActions. With nothing to close it is disabled.
 */
const closeOthers: Action<CloseCandidates> = {
  label: "关闭其他",
  isDisabled: ({ others }) => others.length === 0,
  run: ({ others, closeMany }) => closeMany(others),
};
const closeRight: Action<CloseCandidates> = {
  label: "关闭右侧",
  isDisabled: ({ right }) => right.length === 0,
  run: ({ right, closeMany }) => closeMany(right),
};

/**
 * Place, neighbours and the flags are worked out by whoever builds the subject; the conditions
 * below only read them, so they must belong to the same state of the bar as the tab.
 */
interface TabSubject extends CloseCandidates {
  tab: TabRecord;
  place: number;
  /** What stands before it. */
  previous: TabBarItem | undefined;
  isMainWindow: boolean;
  canLeave: boolean;
  canPair: boolean;
  commands: TabBarCommands;
}

const isSession = ({ tab }: TabSubject) => isSessionTab(tab);
/**
 * Keeps the entries that move, pair or close a tab away from the scratch tab. Closing the others
 * or those to the right does not ask this.
 */
const isMovable = ({ tab }: TabSubject) => tab.type !== "scratch";

/** What can be done with a tab of the bar. */
export const tabActions: ActionGroups<TabSubject> = [
  [
    {
      label: "重命名",
      shortcut: "rename-item",
      applies: isSession,
      run: ({ tab, commands }) => commands.rename(tab),
    },
    {
      label: "在新窗口打开",
      // Being a session is not enough; whether the tab may leave its window is the caller's to
      // say.
      applies: (subject) => isSession(subject) && subject.canLeave,
      run: ({ tab, commands }) => commands.detach(tab),
    },
    {
      label: "移回主窗口",
      applies: (subject) => isSession(subject) && !subject.isMainWindow,
      run: ({ tab, commands }) => commands.returnToMain(tab),
    },
    {
      label: "向左移动",
      applies: isMovable,
      // The first item has nowhere to go, and the one right after the scratch tab would have to
      // change places with it.
      isDisabled: ({ previous }) => !previous || previous.id === scratchTabId,
      run: ({ tab, place, commands }) => commands.move(tab, place - 1),
    },
    {
      label: "向右移动",
      applies: isMovable,
      // Takes an empty list of tabs to the right as the end of the bar, the same list that
      // closeRight closes.
      isDisabled: ({ right }) => right.length === 0,
      run: ({ tab, place, commands }) => commands.move(tab, place + 1),
    },
    {
      label: "移到右栏",
      // The same question, isWorkTab, decides whether a held tab may be dropped on the right
      // surface.
      applies: ({ tab }) => isWorkTab(tab),
      run: ({ tab, commands }) => commands.moveToRight(tab),
    },
    {
      label: "与当前标签并排",
      applies: (subject) => isMovable(subject) && subject.canPair,
      run: ({ tab, commands }) => commands.pair(tab),
    },
  ],
  [
    {
      label: "关闭",
      shortcut: "close-tab",
      applies: isMovable,
      run: ({ tab, commands }) => commands.close([tab.id]),
    },
    closeOthers,
    closeRight,
  ],
];

/**
 * Names neither tab: dissolve and close take no arguments, so they must come already bound to the
 * pair in question.
 */
interface PairSubject extends CloseCandidates {
  dissolve(): void;
  close(): void;
}

/** What can be done with two tabs that stand side by side. */
export const pairActions: ActionGroups<PairSubject> = [
  [
    { label: "解散组合", run: ({ dissolve }) => dissolve() },
    { label: "关闭组合", run: ({ close }) => close() },
  ],
  [closeOthers, closeRight],
];

/** What can be done with a tab of the right surface. */
export const rightTabActions: ActionGroups<{ store: Store; tab: TabRecord }> = [
  [
    {
      label: "新建终端",
      applies: ({ tab }) => tab.type === "terminal",
      // The terminal is opened for the session of the tab whose menu this is, whichever tab is
      // active. Nobody waits for the result, which void makes plain.
      run: ({ store, tab }) => void openTerminal(store, tab.sessionId),
    },
    { label: "移到主区", run: ({ store, tab }) => moveToMain(store, tab.id) },
  ],
  [{ label: "关闭", run: ({ store, tab }) => closeTabsHere(store, [tab.id]) }],
];
