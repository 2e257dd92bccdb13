/*
 * Draws one session as a row of a sidebar list, with its marks, its title and what can be done
 * with it. The parent decides through props whether the row is active, is the Tab stop or is being
 * renamed; the row itself subscribes to status, drafts, browser pages and title generation. While
 * it is renamed, `RenamedRow` takes its place. Otherwise the right end holds a closing button for
 * a tab, and for other rows the time, which `RowActions` replaces with buttons once the row has
 * been touched. The attributes `data-row` and `data-row-id` are what the functions of `row-focus`
 * look for, so they must stay on these elements.
 */
import { GOAL_STATUS_LABELS } from "@riziro/shared/goals";
import { MENTIONS_DRAG_TYPE, mentionToken } from "@riziro/shared/quotes";
import { atom, useAtomValue, useSetAtom, useStore } from "jotai";
import { Archive, AppWindow, CalendarClock, Compass, Ellipsis, Globe, PencilLine, Pin, Users, X } from "lucide-react";
import { memo, useMemo, useState, type ComponentProps, type ReactNode } from "react";
import { ActionItems } from "../../../controls/actions";
import { GoalStatusIcon } from "../../../goals";
import { useGoal } from "../../../state/goals/goals";
import { IconButton } from "../../../ui/icon-button";
import { ContextMenu, Menu } from "../../../ui/menu";
import { Spinner } from "../../../ui/spinner";
import { Tooltip } from "../../../ui/tooltip";
import { useSessionPreview } from "../../preview/session-preview";
import {
  browserSessionStatesAtom,
  draftsAtoms,
  useOpenSession,
  type ListedSession,
  type SessionType,
} from "../../../state";
import type { Family } from "../list/families";
import { renameSession, StatusMark, useSessionStatus } from "../../tabs";
import { TitleText } from "../../title-text";
import { WorkspaceName } from "../../workspace-name";
import { regeneratingTitleIdsAtom, renamedRowAtom, type ListName } from "../sidebar-atoms";
import { ArchiveButton } from "./archive-button";
import { toggleArchive, togglePin } from "./change-session";
import { relativeTime } from "../../../lib/relative-time";
import { FamilyToggle, OutcomeMark } from "./family-marks";
import { RenamedRow } from "./renamed-row";
import { sessionActions, type TabClosing } from "./session-actions";

/**
 * Drawn in a `before` pseudo-element, while the guide line of a child uses `after`, so an active
 * child can show both.
 */
const accentBar =
  "classic:before:absolute classic:before:inset-y-2 classic:before:left-0.5 classic:before:w-0.5 classic:before:rounded-full classic:before:bg-primary";

/** Down from the parent's mark, so that the next parent is not taken for a child. */
const guideLine = "after:absolute after:top-0 after:-bottom-px after:-left-3 after:border-l after:border-line";

/**
 * `memo` compares these one by one by identity. A parent that builds a new `tab` or `family`
 * object on each render makes the row draw again each time.
 */
interface SessionRowProps {
  list: ListName;
  type: SessionType;
  session: ListedSession;
  isActive: boolean;
  /** The one row of its list that the Tab key reaches. */
  isStop: boolean;
  /**
   * Set by the parent. The row only writes its list and id to `renamedRowAtom` and waits to be
   * drawn again with this set.
   */
  isRenaming: boolean;
  /**
   * Puts a button in front that leads to the other window, and adds the two window entries to the
   * menu.
   */
  isInOtherWindow: boolean;
  /** It stands under the name of its workspace. */
  isInWorkspace?: boolean | undefined;
  /** The session has handed work to others, which stand beneath it. */
  family?: Family | undefined;
  /** It stands beneath its parent. */
  isChild?: boolean | undefined;
  /** The time, for rows that say when their session last changed. */
  now?: number;
  /**
   * Its presence turns the row into one for a tab: the closing button stands in place of the time
   * and the archive and menu buttons, and the middle mouse button closes it.
   */
  tab?: TabClosing;
}

/**
 * One row per list has `isStop`, and its title button gets `tabIndex` 0 while the others get -1.
 * The closing, archive and menu buttons follow the same flag, so Tab does not walk through the
 * buttons of every row. The pin and window buttons in front are left out of the Tab order
 * altogether.
 */
export const SessionRow = memo(function SessionRow(props: SessionRowProps) {
  const { list, type, session, isActive, isStop, isInOtherWindow, isInWorkspace, family, isChild, tab } = props;
  const { id, title, pinned } = session;
  const store = useStore();
  const status = useSessionStatus(type, id);
  // The derived atom boils all drafts of this type down to one boolean, so the row draws again
  // only when its own answer changes and not when another session gets a draft. `useMemo` is
  // needed because a new atom on each render would mean a new subscription each time.
  const hasDraft = useAtomValue(useMemo(() => atom((get) => get(draftsAtoms[type]).has(id)), [type, id]));
  // Built like the atom above, and for the same reason: a change in the browser of another session
  // leaves this row alone.
  const hasBrowser = useAtomValue(useMemo(() => atom((get) => get(browserSessionStatesAtom).has(id)), [id]));
  const openSession = useOpenSession();
  // A double click comes after two single clicks, so `open` has already been called by the time
  // the title becomes a field.
  const setRenamed = useSetAtom(renamedRowAtom);
  // This subscription also keeps the menu right: the label of its title entry reads the store
  // without subscribing, and is asked again when this row draws.
  const isRegenerating = useAtomValue(regeneratingTitleIdsAtom).includes(id);
  // Serves a click on the title, the window button and, as `onGoToWindow`, the menu entry, so all
  // three take the same path.
  const open = () => void openSession(type, id, title);
  // Goes from false to true and never back. `RowActions` therefore stays mounted once it is there,
  // and keeps its open menu or armed button when the pointer leaves.
  const [isTouched, setIsTouched] = useState(false);
  // The active row gets no preview. The `Tooltip` around the title is switched the other way
  // round, so the two never show together.
  const preview = useSessionPreview({ type, id, title }, { side: "right", isDisabled: isActive });

  // Must come after the last hook: React needs the same hooks in the same order whether or not the
  // row is being renamed.
  if (props.isRenaming) {
    return <RenamedRow list={list} id={id} title={title} save={(wanted) => renameSession(store, type, id, wanted)} />;
  }

  // The pin shows only in the list "all". There it takes the room in front of the title, so an
  // agent row gives up its gutter and draws the status mark inline instead.
  const showsPin = pinned && list === "all";
  // The titles of agent sessions stand under each other, with their marks in front of them.
  const hasGutter = type === "agent" && !showsPin && !isInOtherWindow;
  // An idle child tells how its delegated work came out. As soon as it has another status, that
  // status is shown, as for any other row.
  const mark =
    isChild && status === "idle" ? (
      <OutcomeMark status={session.delegationStatus} />
    ) : (
      <StatusMark type={type} status={status} />
    );
  const isNested = isChild ? `ml-6 ${guideLine}` : "";
  // One element used twice: for the context menu of the row and for the menu behind "更多操作". An
  // action added to `sessionActions` thus appears in both.
  const menu = (
    <ActionItems
      actions={sessionActions}
      subject={{ store, list, type, session, tab, onGoToWindow: isInOtherWindow ? open : undefined }}
      showsKeys={isActive}
    />
  );
  return (
    <ContextMenu
      trigger={
        <div
          data-row
          {...preview.anchor}
          onPointerOver={() => setIsTouched(true)}
          onFocus={() => setIsTouched(true)}
          // The middle button would begin to scroll, and on Linux paste into the composer when it is let go.
          onMouseDown={(event) => event.button === 1 && event.preventDefault()}
          onMouseUp={(event) => event.button === 1 && event.preventDefault()}
          onAuxClick={(event) => event.button === 1 && tab?.close()}
          className={`group relative flex h-8 items-center rounded-md pr-1 text-control transition-colors ${isNested} ${
            isActive ? `session-item-selected bg-selected ${accentBar}` : "hover:bg-hover"
          }`}
        >
          {showsPin && (
            <IconButton
              size="small"
              tabIndex={-1}
              label="取消置顶"
              icon={<Pin />}
              onClick={() => void togglePin(store, type, id)}
            />
          )}
          {isInOtherWindow && (
            <IconButton
              size="small"
              tabIndex={-1}
              label="前往所在窗口"
              tooltip="在其他窗口打开，点击前往"
              icon={<AppWindow />}
              onClick={open}
            />
          )}
          <Tooltip side="right" isDisabled={!preview.isDisabled}>
            <button
              type="button"
              tabIndex={isStop ? 0 : -1}
              data-row-id={id}
              data-riziro-navigation-item="session"
              data-riziro-navigation-active={isActive || undefined}
              aria-current={isActive || undefined}
              onClick={open}
              onDoubleClick={() => setRenamed({ list, id })}
              draggable={type === "agent"}
              onDragStart={({ dataTransfer }) =>
                dataTransfer.setData(MENTIONS_DRAG_TYPE, mentionToken({ kind: "session", id }))
              }
              className={`flex h-full min-w-0 flex-1 items-center gap-1.5 rounded-md pr-2 text-left focus-visible:-outline-offset-2 ${type === "chat" ? "pl-2" : hasGutter ? "" : "-ml-1 pl-1"}`}
            >
              {hasGutter && <span className="-mr-1.5 grid w-6 shrink-0 place-items-center">{mark}</span>}
              {type === "agent" && !hasGutter && mark}
              {session.sourceDelegationId && !isChild && !session.explorationParentSessionId && (
                <Users aria-label="子会话" className="size-3.5 shrink-0 text-muted-foreground" />
              )}
              {session.explorationParentSessionId && (
                <Compass aria-label="探索分支" className="size-3.5 shrink-0 text-muted-foreground" />
              )}
              {isRegenerating && (
                <span
                  role="img"
                  aria-label="正在重新生成标题"
                  className="flex shrink-0 text-muted-foreground *:size-3.5"
                >
                  <Spinner />
                </span>
              )}
              {type === "agent" && <PurposeMark session={session} />}
              {hasBrowser && (
                <Globe aria-label="浏览器里有打开的网页" className="size-3.5 shrink-0 text-muted-foreground" />
              )}
              <TitleText title={title} className={status === "completed" || status === "failed" ? "font-medium" : ""} />
              {/* In front of the title it would push that to and fro with each reply. */}
              {type === "chat" && mark}
              {hasDraft && (
                <PencilLine aria-label="输入框有未发送内容" className="size-3.5 shrink-0 text-muted-foreground" />
              )}
              {isActive && session.archived && (
                <Archive aria-label="已归档" className="size-3.5 shrink-0 text-muted-foreground" />
              )}
              {type === "agent" && !isInWorkspace && <WorkspaceName sessionId={id} />}
            </button>
          </Tooltip>
          {family && <FamilyToggle parentId={id} family={family} />}
          {tab ? (
            <span className="hidden group-hover:flex group-focus-within:flex">
              <IconButton
                size="small"
                data-presses="each"
                tabIndex={isStop ? 0 : -1}
                label="关闭当前 Tab"
                icon={<X />}
                onClick={tab.close}
              />
            </span>
          ) : isTouched ? (
            <RowActions
              type={type}
              session={session}
              isStop={isStop}
              hasFamily={family !== undefined}
              now={props.now ?? 0}
            >
              {menu}
            </RowActions>
          ) : (
            <ChangeTime at={session.updatedAt} now={props.now ?? 0} hasFamily={family !== undefined} />
          )}
          {preview.panel}
        </div>
      }
    >
      {menu}
    </ContextMenu>
  );
});

/** Its agent is pursuing a goal, or would go on with it; or it works here for an automation. */
function PurposeMark({ session: { id, sourceAutomationId, sourceDelegationId } }: { session: ListedSession }) {
  // There may be no goal, and the empty object then leaves `status` undefined.
  const { status } = useGoal(id) ?? {};
  // A goal that is over counts like none, and the mark falls back to the automation. For example,
  // a session started by an automation shows the calendar again once its goal is "completed".
  if (!status || status === "completed" || status === "stopped") {
    // With both ids set there is no mark: work handed on by a delegation is not shown as the
    // automation's own session.
    if (!sourceAutomationId || sourceDelegationId) return null;
    return <CalendarClock aria-label="定时任务的会话" className="size-3.5 shrink-0 text-muted-foreground" />;
  }
  // Reached only with a goal that is neither completed nor stopped.
  return (
    <span role="img" aria-label={`Goal ${GOAL_STATUS_LABELS[status]}`} className="flex shrink-0 *:size-3.5">
      <GoalStatusIcon status={status} />
    </span>
  );
}

interface RowActionsProps {
  type: SessionType;
  session: ListedSession;
  isStop: boolean;
  hasFamily: boolean;
  now: number;
  /**
   * The entries for the menu behind the ellipsis button.
   */
  children: ReactNode;
}

/**
 * When the session last changed; under the pointer, what can be done with it. Most rows only pass by while the list is
 * scrolled, so this is built for those that the pointer or the focus has reached.
 */
function RowActions({ type, session, isStop, hasFamily, now, children }: RowActionsProps) {
  const { id, archived = false, updatedAt } = session;
  const store = useStore();
  const [isMenuOpen, setIsMenuOpen] = useState(false);
  // Reported by `ArchiveButton` through `onArmedChange`.
  const [isArmed, setIsArmed] = useState(false);
  // Hover and focus alone would hide the buttons as soon as the pointer left the row or the focus
  // went into the menu. While the menu is open or the archive button is armed they stay, and the
  // time stays hidden.
  const areShown = isMenuOpen || isArmed;
  // Hidden buttons cannot take the focus. Once the title button of the stop row has it,
  // `group-focus-within` shows them, and Tab can go on to them.
  const tabIndex = isStop ? 0 : -1;
  // Time and buttons share one place. The class names on both sides must mirror each other, or
  // both would show at once, or neither.
  return (
    <>
      <Tooltip text={`最后更新：${new Date(updatedAt).toLocaleString("zh-CN")}`}>
        <ChangeTime
          at={updatedAt}
          now={now}
          hasFamily={hasFamily}
          hiding={areShown ? "hidden" : "group-hover:hidden group-focus-within:hidden"}
        />
      </Tooltip>
      <span className={areShown ? "flex" : "hidden group-hover:flex group-focus-within:flex"}>
        <ArchiveButton
          isArchived={archived}
          tabIndex={tabIndex}
          onArmedChange={setIsArmed}
          onToggle={() => void toggleArchive(store, type, id)}
        />
        <Menu
          align="end"
          onOpenChange={setIsMenuOpen}
          trigger={<IconButton size="small" tabIndex={tabIndex} label="更多操作" icon={<Ellipsis />} />}
        >
          {children}
        </Menu>
      </span>
    </>
  );
}

interface ChangeTimeProps extends ComponentProps<"time"> {
  /**
   * In milliseconds, as the tooltip in `RowActions` hands the same value to `new Date`.
   */
  at: number;
  now: number;
  /** The button beside it must not move away when the pointer comes. */
  hasFamily: boolean;
  /**
   * Class names that hide the time while buttons stand in its place. Without them it is always
   * shown.
   */
  hiding?: string;
}

/**
 * Other props go on to the `time` element. `className` is set after them and would override one
 * that is passed in, so extra classes have to come through `hiding`.
 */
const ChangeTime = ({ at, now, hasFamily, hiding = "", ...time }: ChangeTimeProps) => (
  <time
    {...time}
    className={`shrink-0 pr-1 text-right text-caption text-muted-foreground tabular-nums ${hasFamily ? "min-w-12" : ""} ${hiding}`}
  >
    {relativeTime(at, now)}
  </time>
);
