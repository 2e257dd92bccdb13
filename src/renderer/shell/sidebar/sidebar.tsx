import { useAtom, useAtomValue, useSetAtom } from "jotai";
import { Archive, ArrowLeft, PanelLeftClose, PanelLeftOpen, Plus, Search, Settings } from "lucide-react";
import type { ReactNode } from "react";
import { openSettingsAtom } from "../../settings/shell/settings-state";
import { Button } from "../../ui/button";
import { IconButton } from "../../ui/icon-button";
import { shortcutOf, useShortcut } from "../keys";
import { useCreateSession } from "../state";
import { DeleteConfirmation } from "./delete-confirmation";
import { ConversationList } from "./list/conversation-list";
import { SearchDialog } from "./search/search-dialog";
import { listViewAtom, listWidthAtom, searchOpenAtom, sidebarCollapsedAtom } from "./sidebar-atoms";
import { WidthHandle } from "./width-handle";

/** A narrow rail that always stays, and beside it the list of conversations, which the user can put away. */
export function Sidebar() {
  const [isCollapsed, setIsCollapsed] = useAtom(sidebarCollapsedAtom);
  const width = useAtomValue(listWidthAtom);
  const setSearchOpen = useSetAtom(searchOpenAtom);
  const { createChat } = useCreateSession();

  useShortcut("toggle-sidebar", () => setIsCollapsed((collapsed) => !collapsed));
  useShortcut("new-session", () => void createChat());
  useShortcut("global-search", () => setSearchOpen(true));

  return (
    <nav aria-label="侧边栏" data-riziro-sidebar className="relative flex shrink-0 border-r border-border">
      <Rail />
      {!isCollapsed && (
        <div className="flex max-w-[50vw] min-w-0 flex-col" style={{ width }}>
          <ListPanel />
          <WidthHandle />
        </div>
      )}
      <SearchDialog />
      <DeleteConfirmation />
    </nav>
  );
}

function Rail() {
  const [isCollapsed, setIsCollapsed] = useAtom(sidebarCollapsedAtom);
  const setSearchOpen = useSetAtom(searchOpenAtom);
  const openSettings = useSetAtom(openSettingsAtom);
  const { createChat } = useCreateSession();
  return (
    <div data-riziro-rail className="flex w-12 shrink-0 flex-col items-center gap-1 py-1">
      <IconButton
        label={withKeys(isCollapsed ? "展开侧边栏" : "收起侧边栏", "toggle-sidebar")}
        aria-expanded={!isCollapsed}
        icon={isCollapsed ? <PanelLeftOpen /> : <PanelLeftClose />}
        onClick={() => setIsCollapsed(!isCollapsed)}
      />
      {isCollapsed && (
        <>
          <IconButton
            label={withKeys("新建对话", "new-session")}
            icon={<Plus />}
            data-riziro-navigation-item="new-session"
            onClick={() => void createChat()}
          />
          <IconButton
            label={withKeys("搜索对话", "global-search")}
            icon={<Search />}
            onClick={() => setSearchOpen(true)}
          />
        </>
      )}
      <span className="flex-1" />
      <IconButton label={withKeys("打开设置", "open-settings")} icon={<Settings />} onClick={() => openSettings()} />
    </div>
  );
}

function ListPanel() {
  const [view, setView] = useAtom(listViewAtom);
  const setSearchOpen = useSetAtom(searchOpenAtom);
  const { createChat } = useCreateSession();
  if (view === "archived") {
    return (
      <>
        <PanelHeader>
          <IconButton label="返回对话列表" icon={<ArrowLeft />} onClick={() => setView("current")} />
          <span className="text-control font-medium">已归档</span>
        </PanelHeader>
        <ConversationList key={view} />
      </>
    );
  }
  return (
    <>
      <PanelHeader>
        <span className="flex min-w-0 flex-1">
          <Button
            kind="quiet"
            icon={<Plus />}
            data-riziro-navigation-item="new-session"
            onClick={() => void createChat()}
          >
            新建对话
          </Button>
        </span>
        <IconButton
          label={withKeys("搜索对话", "global-search")}
          icon={<Search />}
          onClick={() => setSearchOpen(true)}
        />
        <IconButton label="已归档的对话" icon={<Archive />} onClick={() => setView("archived")} />
      </PanelHeader>
      <ConversationList key={view} />
    </>
  );
}

const PanelHeader = ({ children }: { children: ReactNode }) => (
  <header className="flex h-10 shrink-0 items-center gap-1 pr-2">{children}</header>
);

function withKeys(label: string, id: Parameters<typeof shortcutOf>[0]): string {
  const { text } = shortcutOf(id);
  return text ? `${label} (${text})` : label;
}
