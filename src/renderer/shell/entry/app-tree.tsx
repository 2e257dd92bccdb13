/*
 * Puts together the views that an app window runs, in two groups. The theme, the bar for a lost
 * line and the text menu are mounted at once; all the others are children of CoreTargetGate and
 * are mounted only when it opens. None of them gets props here, so they share what they know
 * through the store and the host, not through this component.
 */
import { AgentQueues } from "../../conversation/agent";
import { GlobalChatListeners } from "../../conversation/chat";
import { GlobalAgentListeners } from "../../state/agents";
import { ChannelCatalog } from "../../state/channels/channel-catalog";
import { NoticeStack } from "../../ui/notice-stack";
import { KeyboardNavigation, KeyboardShortcuts } from "../../state/keys";
import { SessionSwitcher } from "../switcher/session-switcher";
import { HeldClosing } from "../tabs/held-closing";
import { TerminalTabsReconciler, WindowState } from "../../state";
import { BrowserListeners } from "../../state/browser/browser-listeners";
import { DocumentLinks } from "../document-links";
import { UpdateDialog } from "../update-dialog/update-dialog";
import { TextMenu } from "../text-menu/text-menu";
import { App } from "./app";
import { CoreTargetGate } from "./core-target-gate";
import { DesktopCalls } from "./desktop-calls";
import { LostLineBar } from "./lost-line-bar";
import { WindowIcon } from "../../state/app-icon";
import { SmoothScrolling } from "../../state/smooth-scrolling";
import { ThemeInitializer } from "../../state/theme/theme-initializer";

/**
 * Everything that runs in the main window and in every session window. The views begin their work in this order; most
 * show nothing and only keep the page's state at what the host says.
 */
export function AppTree() {
  // A view that loads data from the Core belongs inside the gate; outside it would ask while a
  // remote Core is still being restored. DocumentLinks gets no session here, so it looks for the
  // shown document around the clicked link.
  return (
    <>
      <ThemeInitializer />
      <LostLineBar />
      <TextMenu />
      <CoreTargetGate>
        <KeyboardShortcuts />
        <KeyboardNavigation />
        <ChannelCatalog />
        <SmoothScrolling />
        <WindowIcon />
        <WindowState />
        <TerminalTabsReconciler />
        <BrowserListeners />
        <GlobalChatListeners />
        <GlobalAgentListeners />
        <AgentQueues />
        <DesktopCalls />
        <DocumentLinks />
        <App />
        <UpdateDialog />
        <HeldClosing />
        <SessionSwitcher />
        <NoticeStack />
      </CoreTargetGate>
    </>
  );
}
