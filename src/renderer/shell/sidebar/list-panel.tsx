/*
 * Lays out the sidebar's list column from two atoms, the app mode and the list view. The mode
 * picks the kind of session and its noun, and the view picks between the archive's header and the
 * current one. The session list is keyed by both, so a change of either mounts a fresh one without
 * the old local state. The list of open sessions is keyed by mode alone and survives a visit to
 * the archive.
 */
import { useAtom, useAtomValue, useSetAtom, useStore } from "jotai";
import { Archive, ArrowLeft, FolderPlus, Plus, Search } from "lucide-react";
import { appModeAtom, type SessionType } from "../../state";
import { Button } from "../../ui/button";
import { IconButton } from "../../ui/icon-button";
import { sessionKinds } from "../session-kinds";
import { SessionList } from "./list/session-list";
import { ModeSwitcher } from "./mode-switcher";
import { newSession } from "./new-session";
import { OpenSessionList } from "./open/open-session-list";
import { withKeys } from "./rail";
import { listViewAtom, newProjectOpenAtom, searchOpenAtom } from "./sidebar-atoms";

/**
 * The back button takes the focus when it appears, because the archive button that was pressed
 * goes away with the other header.
 */
export function ListPanel() {
  const [view, setView] = useAtom(listViewAtom);
  const mode = useAtomValue(appModeAtom);
  return (
    <>
      <ModeSwitcher />
      <header className="flex h-10 shrink-0 items-center pr-2 pl-1">
        {view === "archived" ? (
          <>
            <IconButton
              autoFocus
              label={`返回${sessionKinds[mode].noun}列表`}
              icon={<ArrowLeft />}
              onClick={() => setView("current")}
            />
            <span className="ml-1 text-control font-medium">已归档</span>
          </>
        ) : (
          <CurrentHeader mode={mode} />
        )}
      </header>
      <div className="flex min-h-0 flex-1 flex-col">
        <SessionList key={`${mode} ${view}`} type={mode} isArchive={view === "archived"} />
      </div>
      <OpenSessionList key={mode} type={mode} />
    </>
  );
}

function CurrentHeader({ mode }: { mode: SessionType }) {
  // The noun is built into the labels: "对话" gives "新建对话" for chats, and "会话" gives "新建会话" for
  // agents.
  const { noun } = sessionKinds[mode];
  const setView = useSetAtom(listViewAtom);
  const setSearchOpen = useSetAtom(searchOpenAtom);
  const setNewProjectOpen = useSetAtom(newProjectOpenAtom);
  // The store is handed to `newSession` on click; taking it this way subscribes the header to no
  // atom.
  const store = useStore();
  return (
    <>
      <span className="flex min-w-0 flex-1">
        <Button
          kind="quiet"
          icon={<Plus />}
          data-riziro-navigation-item="new-session"
          data-tour="new-session"
          onClick={() => void newSession(store)}
        >
          新建{noun}
        </Button>
      </span>
      {mode === "agent" && (
        <IconButton label="新建项目" icon={<FolderPlus />} onClick={() => setNewProjectOpen(true)} />
      )}
      <IconButton
        label={`搜索${noun}`}
        tooltip={withKeys(`搜索${noun}`, "global-search")}
        icon={<Search />}
        onClick={() => setSearchOpen(true)}
      />
      <IconButton label={`已归档的${noun}`} icon={<Archive />} onClick={() => setView("archived")} />
    </>
  );
}
