/*
 * Describes the actions on a session as data: three groups of entries, each with a label, an icon,
 * a `run` and, where needed, tests for whether it applies or is disabled. Whoever draws or runs
 * them hands in a `SessionSubject`, and each function works from that alone, so no hook is called
 * here. State is read from and written to the store in the subject, and the changes themselves are
 * left to the functions of `change-session`. The entries that depend on a tab or another window
 * test for the matching optional field.
 */
import {
  AppWindow,
  Archive,
  ArchiveRestore,
  Circle,
  CircleCheck,
  CopyX,
  FileDown,
  FolderInput,
  ListX,
  PencilLine,
  Pin,
  PinOff,
  Sparkles,
  SquareArrowDownLeft,
  Trash2,
  X,
} from "lucide-react";
import type { ActionGroups } from "../../../controls/actions";
import { moveSessionHere, type ListedSession, type SessionType, type Store } from "../../../state";
import { sessionKinds } from "../../session-kinds";
import {
  movedSessionIdAtom,
  regeneratingTitleIdsAtom,
  openListShownAtom,
  renamedRowAtom,
  sidebarCollapsedAtom,
  type ListName,
} from "../sidebar-atoms";
import {
  askToDeleteSession,
  exportAsMarkdown,
  markUnread,
  regenerateTitle,
  toggleArchive,
  togglePin,
} from "./change-session";

/** For rows that stand for a tab. */
export interface TabClosing {
  close(): void;
  /** Missing when there are no others. */
  closeOthers?(): void;
  closeAll(): void;
}

/**
 * All that an action may know. The optional fields also decide what applies: without `tab` there
 * are no closing entries, without `onGoToWindow` no window entries.
 */
interface SessionSubject {
  store: Store;
  list: ListName;
  type: SessionType;
  session: ListedSession;
  tab?: TabClosing | undefined;
  /** Given while another window shows the session. */
  onGoToWindow?: (() => void) | undefined;
}

/**
 * `draft` may be missing, and the comparison turns that into a plain false.
 */
const isDraft = ({ session }: SessionSubject) => session.draft === true;
const isAgent = ({ type }: SessionSubject) => type === "agent";
/**
 * Reads the store at the moment of the call and does not subscribe. Whoever draws the label must
 * itself be redrawn when the list of ids changes, as `SessionRow` is through its own
 * `useAtomValue`.
 */
const isRegenerating = ({ store, session }: SessionSubject) => store.get(regeneratingTitleIdsAtom).includes(session.id);

/** What can be done with a session in the sidebar. A draft is in no list yet, and has said nothing. */
export const sessionActions: ActionGroups<SessionSubject> = [
  [
    {
      label: "前往所在窗口",
      icon: () => <AppWindow />,
      applies: ({ onGoToWindow }) => onGoToWindow !== undefined,
      // `applies` has ruled out a missing function by now, but the type still allows it, hence the
      // optional call.
      run: ({ onGoToWindow }) => onGoToWindow?.(),
    },
    {
      label: "移到此窗口",
      icon: () => <SquareArrowDownLeft />,
      applies: ({ onGoToWindow }) => onGoToWindow !== undefined,
      run: ({ type, session }) => void moveSessionHere({ type, sessionId: session.id }),
    },
    {
      label: "关闭",
      icon: () => <X />,
      shortcut: "close-tab",
      applies: ({ tab }) => tab !== undefined,
      run: ({ tab }) => tab?.close(),
    },
    {
      label: "关闭其他",
      icon: () => <CopyX />,
      // Covers two cases at once: no tab at all, and a tab that has no others beside it.
      applies: ({ tab }) => tab?.closeOthers !== undefined,
      run: ({ tab }) => tab?.closeOthers?.(),
    },
    {
      label: "关闭所有",
      icon: () => <ListX />,
      applies: ({ tab }) => tab !== undefined,
      run: ({ tab }) => tab?.closeAll(),
    },
  ],
  [
    {
      label: ({ type, session }) => (session.pinned ? "取消置顶" : `置顶${sessionKinds[type].noun}`),
      icon: ({ session }) => (session.pinned ? <PinOff /> : <Pin />),
      // What was delegated or branched off stands and goes with its parent.
      isDisabled: ({ session }) =>
        Boolean(session.draft || (session.parentSessionId ?? session.explorationParentSessionId)),
      run: ({ store, type, session }) => void togglePin(store, type, session.id),
    },
    {
      label: "重命名",
      icon: () => <PencilLine />,
      shortcut: "rename-item",
      run({ store, list, session }) {
        // Where no row is shown, the key gives the tab a field for the title.
        if (store.get(sidebarCollapsedAtom)) return;
        // The list of open tabs may be hidden. It is shown along with the request, so that there
        // is a row to hold the field.
        if (list === "open") store.set(openListShownAtom, true);
        store.set(renamedRowAtom, { list, id: session.id });
      },
    },
    {
      label: (subject) => (isRegenerating(subject) ? "正在生成标题…" : "重新生成标题"),
      icon: () => <Sparkles />,
      isDisabled: (subject) => isRegenerating(subject) || isDraft(subject),
      run: ({ store, type, session }) => void regenerateTitle(store, type, session.id),
    },
    {
      label: ({ session }) => (session.completedButUnconfirmed ? "确认已读" : "标记为未读"),
      icon: ({ session }) => (session.completedButUnconfirmed ? <CircleCheck /> : <Circle />),
      applies: isAgent,
      isDisabled: isDraft,
      // Passes the opposite of the present state: true becomes false, while false or a missing
      // flag becomes true. Label and icon test the same flag and must stay in step with this.
      run: ({ store, session }) => void markUnread(store, session.id, !session.completedButUnconfirmed),
    },
    {
      label: "迁移到其他工作区",
      icon: () => <FolderInput />,
      applies: isAgent,
      // Only a session with both ids is held back. One that was branched off without a delegation
      // can still be moved, although it cannot be pinned.
      isDisabled: ({ session }) => Boolean(session.draft || (session.sourceDelegationId && session.parentSessionId)),
      run: ({ store, session }) => store.set(movedSessionIdAtom, session.id),
    },
    {
      label: "导出为 Markdown",
      icon: () => <FileDown />,
      applies: isAgent,
      isDisabled: isDraft,
      run: ({ session }) => void exportAsMarkdown(session.id),
    },
    {
      label: ({ session }) => (session.archived ? "取消归档" : "归档"),
      icon: ({ session }) => (session.archived ? <ArchiveRestore /> : <Archive />),
      isDisabled: isDraft,
      run: ({ store, type, session }) => void toggleArchive(store, type, session.id),
    },
  ],
  [
    {
      label: ({ type }) => `删除${sessionKinds[type].noun}`,
      icon: () => <Trash2 />,
      tone: "danger",
      shortcut: "delete-item",
      // Hands over the whole session, where the other changes take only its id.
      run: ({ store, type, session }) => void askToDeleteSession(store, type, session),
    },
  ],
];
