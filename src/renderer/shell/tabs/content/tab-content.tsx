import { useAtomValue } from "jotai";
import { lazy, Suspense, type ReactNode } from "react";
import { ChatView } from "../../../conversation/chat";
import { tabsAtom, type TabRecord } from "../../../state";
import { AgentTab } from "./agent-tab";
import { ScratchPadView } from "./scratch-pad-view";
import { TabErrorBoundary } from "./tab-error-boundary";

const TutorialView = lazy(async () => ({ default: (await import("./tutorial-view")).TutorialView }));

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
    case "tutorial":
      return (
        <Suspense>
          <TutorialView />
        </Suspense>
      );
    case "agent":
      return <AgentTab sessionId={sessionId} />;
    case "chat":
      return <ChatView conversationId={sessionId} />;
  }
}
