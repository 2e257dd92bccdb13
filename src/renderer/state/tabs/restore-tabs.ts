import { withScratch } from "./open-tab";
import { findSplitGroup, makeSplitGroup, type SplitGroup } from "./split-groups";
import { scratchTabId, type TabRecord, type TabState } from "./tab-record";

type Tabs = Pick<TabState, "tabs" | "activeTabId">;
type RestoredTabs = Tabs & { groups: readonly SplitGroup[]; workspaceId: string | null };
type Titled = { readonly id: string; readonly title: string };

/**
 * The tabs with which a window begins: the saved ones whose conversation still exists, then those that were opened
 * while the lists were on their way. What is saved may come from another version, so every field is checked. Agent
 * tabs do not wait for their list: they are closed when it turns out to lack their session. `coreId` is that of a Core on
 * another machine: earlier versions have saved its conversations without it.
 */
export function restoreTabs(
  saved: unknown,
  opened: Tabs,
  conversations: readonly Titled[],
  coreId?: string,
): RestoredTabs {
  const { tabs: savedTabs, activeTabId, workspaceId, groups, group } = Object(saved) as Record<string, unknown>;
  const titles = new Map(conversations.map(({ id, title }) => [id, title]));
  const tabs = new Map<string, TabRecord>();
  for (const entry of Array.isArray(savedTabs) ? (savedTabs as unknown[]) : []) {
    const { type, sessionId: savedId, title: savedTitle } = Object(entry) as Record<string, unknown>;
    if ((type !== "chat" && type !== "agent") || typeof savedId !== "string") continue;
    const sessionId = type === "chat" ? presentId(savedId) : savedId;
    const title = type === "chat" ? titles.get(sessionId) : savedTitle;
    if (typeof title === "string") tabs.set(sessionId, { id: sessionId, type, sessionId, title });
  }
  for (const tab of opened.tabs) if (tab.id !== scratchTabId && !tabs.has(tab.id)) tabs.set(tab.id, tab);

  const all = withScratch([...tabs.values()]);
  const wanted = opened.activeTabId ?? (typeof activeTabId === "string" ? presentId(activeTabId) : activeTabId);
  const savedGroups = Array.isArray(groups) && groups.length > 0 ? groups : group ? [group] : [];
  return {
    tabs: all,
    activeTabId: all.find(({ id }) => id === wanted)?.id ?? null,
    groups: pairsIn(savedGroups, tabs),
    workspaceId: typeof workspaceId === "string" ? workspaceId : null,
  };

  function presentId(id: string): string {
    const named = `core-chat:${encodeURIComponent(coreId ?? "")}:${id}`;
    return coreId !== undefined && !titles.has(id) && titles.has(named) ? named : id;
  }
}

function pairsIn(saved: readonly unknown[], tabs: ReadonlyMap<string, TabRecord>): SplitGroup[] {
  const groups: SplitGroup[] = [];
  for (const entry of saved) {
    const { leftTabId, rightTabId, focusedTabId } = Object(entry) as Record<string, unknown>;
    const [left, right] = [leftTabId, rightTabId].map((id) => tabs.get(id as string)?.id);
    if (!left || !right || findSplitGroup(groups, left) || findSplitGroup(groups, right)) continue;
    const group = makeSplitGroup(left, right, focusedTabId === left ? left : right);
    if (group) groups.push(group);
  }
  return groups;
}

/** The same tabs under the titles that their sessions have now. */
export function withCurrentTitles(tabs: readonly TabRecord[], sessions: readonly Titled[]): readonly TabRecord[] {
  const titles = new Map(sessions.map(({ id, title }) => [id, title]));
  const renamed = tabs.map((tab) => {
    const title = titles.get(tab.id) ?? tab.title;
    return title === tab.title ? tab : { ...tab, title };
  });
  return renamed.some((tab, index) => tab !== tabs[index]) ? renamed : tabs;
}
