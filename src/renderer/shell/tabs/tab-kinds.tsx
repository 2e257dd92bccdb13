/*
 * Maps each tab type to the icon and the view that draw it, so that whoever shows a tab need not
 * tell the types apart. Both get the whole TabRecord and pick from it what they need. The table is
 * a Record over TabType, so a new type does not compile until it has an entry. Several views are
 * lazy; only the preview brings a Suspense boundary of its own here, and the others suspend to the
 * nearest one above them.
 */
import { BookOpen, NotebookPen, SquareTerminal, type LucideIcon } from "lucide-react";
import { lazy, Suspense, type ComponentType } from "react";
import { ChatView } from "../../conversation/chat";
import { legiblePath } from "../../lib/display-path";
import { isWorkTab, type TabRecord, type TabType } from "../../state";
import { OpeningNotice } from "../../ui/opening-notice";
import { ScratchPadView } from "../../views/scratch-pad/scratch-pad-view";
import { sessionKinds } from "../session-kinds";
import { AgentTab } from "./content/agent-tab";
import { AgentIcon, PageIcon, PluginIcon, PreviewIcon, tabIconLook } from "./tab-icons";
import { RightsNotice } from "../../views/plugins/rights-notice";

/**
 * lazy() wants a module with a default export, and these views are named exports, so each import
 * is wrapped to fit. The calls belong at module level: made during a render, they would give a new
 * component type each time, and the view would lose its state.
 */
const PreviewTab = lazy(async () => ({ default: (await import("../../views/preview/preview-tab")).PreviewTab }));
const TerminalTabContent = lazy(async () => ({
  default: (await import("../../views/terminal/terminal-tab-content")).TerminalTabContent,
}));
const BrowserTabContent = lazy(async () => ({
  default: (await import("../../views/browser/browser-tab-content")).BrowserTabContent,
}));
const PluginFrame = lazy(async () => ({ default: (await import("../../views/plugins/plugin-frame")).PluginFrame }));
const DocumentTab = lazy(async () => ({ default: (await import("./content/document-tab")).DocumentTab }));

interface TabKind {
  Icon: ComponentType<{ tab: TabRecord }>;
  View: ComponentType<{ tab: TabRecord }>;
}

/** What a tab shows, and the mark before its title. */
export const tabKinds: Readonly<Record<TabType, TabKind>> = {
  agent: {
    Icon: ({ tab }) => <AgentIcon sessionId={tab.sessionId} />,
    View: ({ tab }) => <AgentTab sessionId={tab.sessionId} />,
  },
  chat: { Icon: always(sessionKinds.chat.icon), View: ({ tab }) => <ChatView conversationId={tab.sessionId} /> },
  preview: {
    Icon: PreviewIcon,
    // With tabIndex -1 a click or a script can focus the group, while the Tab key passes it by.
    // The Suspense boundary is inside, so the labelled group is there while the code of the
    // preview still loads.
    View: ({ tab }) => (
      // A click into a text gives the keyboard to it. Who listens hears which file has opened.
      <div
        tabIndex={-1}
        role="group"
        aria-label={tab.title}
        aria-description={tab.filePath && legiblePath(tab.filePath)}
        data-riziro-navigation-region="work"
        className="h-full focus-visible:-outline-offset-2"
      >
        <Suspense fallback={<OpeningNotice />}>
          <PreviewTab tab={tab} />
        </Suspense>
      </div>
    ),
  },
  terminal: {
    Icon: always(SquareTerminal),
    View: ({ tab }) => <TerminalTabContent terminalId={tab.terminalId ?? ""} sessionId={tab.sessionId} />,
  },
  browser: {
    Icon: PageIcon,
    View: ({ tab }) => (
      <BrowserTabContent tabId={tab.id} sessionId={tab.sessionId} browserTabId={tab.browserTabId ?? ""} />
    ),
  },
  plugin: {
    Icon: PluginIcon,
    // The notice takes its own height and the frame the rest; min-h-0 lets the frame shrink
    // instead of growing past the tab. The session is passed on only for what isWorkTab accepts.
    View: ({ tab }) => (
      <div className="flex h-full flex-col">
        <RightsNotice pluginId={tab.pluginId ?? ""} />
        <div className="min-h-0 flex-1">
          <PluginFrame
            pluginId={tab.pluginId ?? ""}
            pageId={tab.pluginPageId ?? ""}
            title={tab.title}
            surface="tab"
            sessionId={isWorkTab(tab) ? tab.sessionId : undefined}
          />
        </div>
      </div>
    ),
  },
  scratch: { Icon: always(NotebookPen), View: ScratchPadView },
  tutorial: { Icon: always(BookOpen), View: DocumentTab },
  "frp-guide": { Icon: always(BookOpen), View: DocumentTab },
};

/**
 * Makes a component that ignores the tab and draws one fixed icon. The table above calls it while
 * it is being built, which works because function declarations are hoisted; a const arrow function
 * here would throw on load.
 */
function always(Icon: LucideIcon) {
  return function TabIcon() {
    return <Icon aria-hidden className={tabIconLook} />;
  };
}

export function TabKindIcon({ tab }: { tab: TabRecord }) {
  const { Icon } = tabKinds[tab.type];
  return <Icon tab={tab} />;
}
