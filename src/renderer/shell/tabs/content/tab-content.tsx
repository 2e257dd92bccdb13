import { useAtomValue } from "jotai";
import type { ReactNode } from "react";
import { ChatView } from "../../../conversation/chat";
import { tabsAtom, type TabRecord } from "../../../state";
import { ScratchPadView } from "./scratch-pad-view";
import { TabErrorBoundary } from "./tab-error-boundary";

export function TabContent({ tabId }: { tabId: string }) {
  const tab = useAtomValue(tabsAtom).find(({ id }) => id === tabId);
  if (!tab) return <p className="grid h-full place-items-center text-muted-foreground">标签页不存在</p>;
  // Another tab begins anew: neither an error nor a scroll position carries over.
  return <TabErrorBoundary key={tab.id}>{viewOf(tab)}</TabErrorBoundary>;
}

function viewOf({ type, sessionId }: TabRecord): ReactNode {
  switch (type) {
    case "scratch":
      return <ScratchPadView />;
    case "chat":
      return <ChatView conversationId={sessionId} />;
  }
}
