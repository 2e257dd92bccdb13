import { useAtom, useSetAtom } from "jotai";
import { Archive, ArrowLeft, Plus, Search } from "lucide-react";
import { Button } from "../../ui/button";
import { IconButton } from "../../ui/icon-button";
import { ConversationList } from "./list/conversation-list";
import { useNewConversation } from "./new-conversation";
import { OpenConversationList } from "./open/open-conversation-list";
import { withKeys } from "./rail";
import { listViewAtom, searchOpenAtom } from "./sidebar-atoms";

export function ListPanel() {
  const [view, setView] = useAtom(listViewAtom);
  return (
    <>
      <header className="flex h-10 shrink-0 items-center gap-1 pr-2 pl-1">
        {view === "archived" ? (
          <>
            <IconButton autoFocus label="返回对话列表" icon={<ArrowLeft />} onClick={() => setView("current")} />
            <span className="text-control font-medium">已归档</span>
          </>
        ) : (
          <CurrentHeader />
        )}
      </header>
      <div className="flex min-h-0 flex-1 flex-col">
        <ConversationList key={view} />
      </div>
      <OpenConversationList />
    </>
  );
}

function CurrentHeader() {
  const setView = useSetAtom(listViewAtom);
  const setSearchOpen = useSetAtom(searchOpenAtom);
  const createConversation = useNewConversation();
  return (
    <>
      <span className="flex min-w-0 flex-1">
        <Button kind="quiet" icon={<Plus />} data-riziro-navigation-item="new-session" onClick={createConversation}>
          新建对话
        </Button>
      </span>
      <IconButton
        label="搜索对话"
        tooltip={withKeys("搜索对话", "global-search")}
        icon={<Search />}
        onClick={() => setSearchOpen(true)}
      />
      <IconButton label="已归档的对话" icon={<Archive />} onClick={() => setView("archived")} />
    </>
  );
}
