/*
 * Draws the mark that stands before a tab's title, from live state rather than from the tab record
 * alone. Each component takes an id, looks up the session, page, preview or plugin it belongs to
 * in an atom, and draws again when that atom changes. Where the lookup finds nothing a plain mark
 * stands in, so a tab can be drawn before its state is there.
 */
import { useAtomValue } from "jotai";
import { CalendarClock, CircleAlert, Compass, Globe, Puzzle, Users, Volume2 } from "lucide-react";
import { PluginPageIcon } from "../../controls/plugins/plugin-page-icon";
import { browserSessionStatesAtom, filePreviewStatesAtom, previewedFoldersAtom, type TabRecord } from "../../state";
import { agentStateOf } from "../../state/agents";
import { pluginsAtom } from "../../state/plugins/plugins";
import { FileTypeIcon } from "../../ui/file-type-icon";
import { Spinner } from "../../ui/spinner";
import { getPreviewFilePath } from "../../views/preview/frame/preview-paths";
import { sessionKinds } from "../session-kinds";

export const tabIconLook = "size-4 shrink-0 text-muted-foreground";

/** Of a session whether it belongs to another one, or an automation has made it. */
export function AgentIcon({ sessionId }: { sessionId: string }) {
  const session = useAtomValue(agentStateOf(sessionId).record);
  // The first match wins: a session with both an exploration parent and a source delegation shows
  // the compass.
  const Icon = session?.explorationParentSessionId
    ? Compass
    : session?.sourceDelegationId
      ? Users
      : session?.sourceAutomationId
        ? CalendarClock
        : sessionKinds.agent.icon;
  return <Icon aria-hidden className={tabIconLook} />;
}

/** Of a page whether it loads, can be heard, or is the agent's: it works there, or has opened it. */
export function PageIcon({ tab: { sessionId, browserTabId } }: { tab: TabRecord }) {
  const browser = useAtomValue(browserSessionStatesAtom).get(sessionId);
  const page = browser?.tabs.find(({ tabId }) => tabId === browserTabId);
  // The order of these checks is the order of urgency: a page that loads and can be heard shows
  // the spinner, and one with an open dialog shows neither.
  if (page?.dialog) return <CircleAlert aria-label="网页在等你回应" className="size-4 shrink-0 text-warning" />;
  if (page?.loading) {
    return (
      <span role="img" aria-label="加载中" className={`${tabIconLook} *:size-4`}>
        <Spinner />
      </span>
    );
  }
  if (page?.audible) return <Volume2 aria-label="正在发声" className={tabIconLook} />;
  // The page is checked first, so that a page not found never counts as equal to an agentTabId
  // that is undefined as well.
  const isAtWork = page && page.tabId === browser?.agentTabId;
  if (isAtWork || page?.openedByAgent) {
    const AgentMark = sessionKinds.agent.icon;
    return <AgentMark aria-label={isAtWork ? "Agent 正在使用的页面" : "Agent 打开的页面"} className={tabIconLook} />;
  }
  return <Globe aria-hidden className={tabIconLook} />;
}

export function PreviewIcon({ tab: { id, filePath, title } }: { tab: TabRecord }) {
  const preview = useAtomValue(filePreviewStatesAtom).get(id);
  const isFolder = useAtomValue(previewedFoldersAtom).has(preview ? getPreviewFilePath(preview) : "");
  return <FileTypeIcon name={filePath ?? title} {...(isFolder && { isDirectory: true })} />;
}

export function PluginIcon({ tab: { pluginId, pluginPageId } }: { tab: TabRecord }) {
  const plugin = useAtomValue(pluginsAtom)?.find(({ manifest }) => manifest.id === pluginId);
  const page = plugin?.manifest.contributes.pages?.find(({ id }) => id === pluginPageId);
  // A plugin list that is not there, an unknown plugin and a page its manifest does not name all
  // end in the same puzzle piece.
  if (!plugin || !page) return <Puzzle aria-hidden className={tabIconLook} />;
  return <PluginPageIcon plugin={plugin} page={page} className={tabIconLook} />;
}
