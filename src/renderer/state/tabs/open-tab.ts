/*
 * Turns a request to open something into a new tab list and the id of the tab to activate, without
 * touching any store. openTab first makes sure that the scratch tab is there, then sorts the
 * request by the fields it carries. Window tabs, plugin pages without a session and conversations
 * go to openAlone, which appends at the end. Work that belongs to a session goes to openWorkTab,
 * which keeps it next to that session's tab.
 */
import {
  browserTabIdFor,
  isWorkTab,
  ownerOf,
  pluginTabIdFor,
  previewTabIdFor,
  scratchTab,
  scratchTabId,
  terminalTabIdFor,
  windowTabs,
  type SessionType,
  type TabRecord,
  type WindowTabType,
  type WorkSurface,
} from "./tab-record";

type OpenTabRequest =
  OpenSessionTabRequest | OpenWorkTabRequest | OpenPluginTabRequest | { readonly type: WindowTabType };

/** One request for each type of session, so that the compiler tells them from work tabs. */
type OpenSessionTabRequest = {
  [Type in SessionType]: { readonly type: Type; readonly sessionId: string; readonly title: string };
}[SessionType];

type OpenWorkTabRequest = {
  readonly sessionId: string;
  readonly title: string;
  readonly workSurface?: WorkSurface;
} & (
  | { readonly type: "preview"; readonly filePath: string }
  | { readonly type: "terminal"; readonly terminalId: string }
  | { readonly type: "browser"; readonly browserTabId: string }
  | Omit<OpenPluginTabRequest, "title">
);

interface OpenPluginTabRequest {
  readonly type: "plugin";
  readonly pluginId: string;
  readonly pluginPageId: string;
  readonly title: string;
}

interface OpenedTab {
  tabs: readonly TabRecord[];
  activeTabId: string;
}

/** Opens a tab, or finds it: a tab that is open already keeps its place and its title. */
export function openTab(before: readonly TabRecord[], request: OpenTabRequest): OpenedTab {
  const tabs = withScratch(before);
  // The order of these checks matters: a request without a title names a window tab, and a plugin
  // page counts as work only when it carries a sessionId.
  if (!("title" in request)) return openAlone(tabs, windowTabs[request.type]);
  if (!("sessionId" in request)) {
    const id = pluginTabIdFor(request.pluginId, request.pluginPageId);
    // A plugin page without a session takes its own id as sessionId, so that openAlone finds it
    // again by type and sessionId.
    return openAlone(tabs, { id, sessionId: id, ...request });
  }
  if (request.type === "chat" || request.type === "agent") {
    return openAlone(tabs, { id: request.sessionId, ...request });
  }
  return openWorkTab(tabs, request);
}

function openAlone(tabs: readonly TabRecord[], wanted: TabRecord): OpenedTab {
  const existing = tabs.find(({ type, sessionId }) => type === wanted.type && sessionId === wanted.sessionId);
  return { tabs: existing ? tabs : [...tabs, wanted], activeTabId: (existing ?? wanted).id };
}

/** A work tab stands behind its session's tab and the work tabs that this one has already. */
function openWorkTab(tabs: readonly TabRecord[], request: OpenWorkTabRequest): OpenedTab {
  const { sessionId } = request;
  const id = workTabIdFor(request);
  if (tabs.some((tab) => tab.id === id)) return { tabs, activeTabId: id };

  // Work whose session has no tab gets an agent tab at the end first, since the place below is
  // counted from the owner.
  const owned = ownerOf(tabs, request)
    ? tabs
    : [...tabs, { id: sessionId, type: "agent" as const, sessionId, title: "Agent 会话" }];
  let place = owned.indexOf(ownerOf(owned, request)!) + 1;
  // With tabs scratch, a, p, b and new work for a, where p is work of a, place starts at 2, passes
  // p and stops at 3, before b.
  while (place < owned.length && isWorkTab(owned[place]!) && owned[place]!.sessionId === sessionId) place++;
  return { tabs: owned.toSpliced(place, 0, { id, ...request }), activeTabId: id };
}

function workTabIdFor(request: OpenWorkTabRequest): string {
  const { sessionId } = request;
  switch (request.type) {
    case "preview":
      return previewTabIdFor(sessionId, request.filePath);
    case "terminal":
      return terminalTabIdFor(sessionId, request.terminalId);
    case "browser":
      return browserTabIdFor(sessionId, request.browserTabId);
    case "plugin":
      return pluginTabIdFor(request.pluginId, request.pluginPageId, sessionId);
  }
}

/** The scratch tab cannot be closed; where it is missing, it comes first. */
export function withScratch(tabs: readonly TabRecord[]): readonly TabRecord[] {
  return tabs.some(({ id }) => id === scratchTabId) ? tabs : [scratchTab, ...tabs];
}
