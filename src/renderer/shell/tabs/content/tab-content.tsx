import { useAtomValue } from "jotai";
import { lazy, Suspense, type ReactNode } from "react";
import { ChatView } from "../../../conversation/chat";
import { tabsAtom, type TabRecord } from "../../../state";
import { ScratchPadView } from "../../../views/scratch-pad/scratch-pad-view";
import { AgentTab } from "./agent-tab";
import { TabErrorBoundary } from "./tab-error-boundary";

const PreviewTab = lazy(async () => ({ default: (await import("../../../views/preview/preview-tab")).PreviewTab }));
const TerminalTabContent = lazy(async () => ({
  default: (await import("../../../views/terminal/terminal-tab-content")).TerminalTabContent,
}));
const BrowserTabContent = lazy(async () => ({
  default: (await import("../../../views/browser/browser-tab-content")).BrowserTabContent,
}));
const TutorialView = lazy(async () => ({ default: (await import("./tutorial-view")).TutorialView }));

export function TabContent({ tabId }: { tabId: string }) {
  const tab = useAtomValue(tabsAtom).find(({ id }) => id === tabId);
  if (!tab) return <p className="grid h-full place-items-center text-muted-foreground">标签页不存在</p>;
  // Another tab begins anew: neither an error nor a scroll position carries over.
  return <TabErrorBoundary key={tab.id}>{viewOf(tab)}</TabErrorBoundary>;
}

function viewOf(tab: TabRecord): ReactNode {
  const { type, sessionId } = tab;
  switch (type) {
    case "scratch":
      return <ScratchPadView />;
    case "tutorial":
      return (
        <Suspense>
          <TutorialView />
        </Suspense>
      );
    case "preview":
      return (
        // A click into a text gives the keyboard to it.
        <div tabIndex={-1} data-riziro-navigation-region="work" className="h-full focus-visible:-outline-offset-2">
          <Suspense>
            <PreviewTab tab={tab} />
          </Suspense>
        </div>
      );
    case "terminal":
      return (
        <Suspense>
          <TerminalTabContent terminalId={tab.terminalId ?? ""} sessionId={sessionId} />
        </Suspense>
      );
    case "browser":
      return (
        <Suspense>
          <BrowserTabContent tabId={tab.id} sessionId={sessionId} browserTabId={tab.browserTabId ?? ""} />
        </Suspense>
      );
    case "agent":
      return <AgentTab sessionId={sessionId} />;
    case "chat":
      return <ChatView conversationId={sessionId} />;
  }
}
