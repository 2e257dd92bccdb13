/*
 * Draws the tools at the end of the tab bar and decides which session they serve. TabTools finds
 * the session through the active tab or the split on show, and its type selects the chat or the
 * agent tools. The button for the right side works from atoms of its own, and its click and its
 * shortcut share one function.
 */
import { useAtom, useAtomValue, useStore } from "jotai";
import { PanelsTopLeft } from "lucide-react";
import { AgentToolbar, FilePanelButton } from "../../../conversation/agent";
import { ChatToolbar } from "../../../conversation/chat";
import { notePlace } from "../../../lib/hands";
import {
  activeTabAtom,
  isRightSurfaceOpenAtom,
  isSessionTab,
  lastPreviewsAtom,
  openFilePreview,
  rightSurfaceShownAtom,
  rightSurfaceTabsAtom,
  shownSplitAtom,
  sidesOf,
  tabsAtom,
} from "../../../state";
import { shortcutOf, useToggleShortcut } from "../../../state/keys";
import { IconButton } from "../../../ui/icon-button";
import { BrowserButton } from "../../../views/browser/browser-button";
import { PluginPageButtons } from "../../../views/plugins/plugin-page-buttons";
import { TerminalButton } from "../../../views/terminal/terminal-button";
import { isFilePanelSeenAtom, toggleFilePanel } from "../right/file-panel-place";
import { AudiblePagesButton } from "./audible-pages-button";
import { ConfirmReadButton } from "./confirm-read-button";

/** What can be done with the session in front, or with the one beside the file in front. */
export function TabTools() {
  const active = useAtomValue(activeTabAtom);
  const store = useStore();
  const split = useAtomValue(shownSplitAtom);
  const isFilePanelSeen = useAtomValue(isFilePanelSeenAtom);
  const tabs = useAtomValue(tabsAtom);
  // When the tab in front is no session, the split on show is searched for one. If both sides were
  // sessions, the earlier in the tab list would win. Without a result the tools tied to a type are
  // not drawn.
  const session =
    active && isSessionTab(active)
      ? active
      : split && tabs.find((tab) => isSessionTab(tab) && sidesOf(split).includes(tab.id));
  // The key on each toolbar makes React build it anew for another tab, so local state does not
  // pass from one session to the next.
  return (
    <>
      <AudiblePagesButton />
      <PluginPageButtons entry="tab" />
      {session?.type === "chat" && <ChatToolbar key={session.id} conversationId={session.sessionId} />}
      {session?.type === "agent" && <ConfirmReadButton sessionId={session.sessionId} />}
      {session?.type === "agent" && <AgentToolbar key={session.id} sessionId={session.sessionId} />}
      {/* It comes with the first work that is opened, and must not push aside what has just been clicked. */}
      <RightSurfaceButton />
      <TerminalButton />
      {session?.type === "agent" && <BrowserButton sessionId={session.sessionId} />}
      {session?.type === "agent" && (
        <FilePanelButton sessionId={session.sessionId} isOpen={isFilePanelSeen} toggle={() => toggleFilePanel(store)} />
      )}
    </>
  );
}

/** Puts the work beside the conversation aside, and brings it back: closed files too. */
function RightSurfaceButton() {
  const store = useStore();
  const [, setIsOpen] = useAtom(isRightSurfaceOpenAtom);
  const isShown = useAtomValue(rightSurfaceShownAtom);
  const hasTabs = useAtomValue(rightSurfaceTabsAtom).length > 0;
  const { text } = shortcutOf("toggle-preview-panel");

  // With tabs on the right it flips what is shown. With none it reopens the last preview noted for
  // the active tab's session, and does nothing if there is none. The store is read at the press,
  // so the button need not follow these atoms.
  function toggle(): void {
    if (hasTabs) return setIsOpen(!isShown);
    const sessionId = store.get(activeTabAtom)?.sessionId;
    const last = sessionId && store.get(lastPreviewsAtom).get(sessionId);
    if (last) openFilePreview(store, sessionId, last, notePlace());
  }
  // Stands before the early return, so the shortcut can bring a closed file back while the button
  // is not drawn.
  useToggleShortcut("toggle-preview-panel", "右栏", hasTabs ? isShown : undefined, toggle);
  if (!hasTabs) return null;
  return (
    <IconButton
      label="右栏"
      tooltip={`右栏${text ? ` (${text})` : ""}`}
      tooltipSide="bottom"
      aria-pressed={isShown}
      icon={<PanelsTopLeft />}
      onClick={toggle}
    />
  );
}
