import {
  browserTabIdFor,
  isWorkTab,
  ownerOf,
  pluginTabIdFor,
  previewTabIdFor,
  scratchTab,
  scratchTabId,
  terminalTabIdFor,
  documentTabs,
  type DocumentType,
  type SessionType,
  type TabRecord,
  type WorkSurface,
} from "./tab-record";

export type OpenTabRequest =
  | { readonly type: SessionType; readonly sessionId: string; readonly title: string }
  | OpenWorkTabRequest
  | OpenPluginTabRequest
  | { readonly type: "scratch" }
  | { readonly type: DocumentType };

export type OpenWorkTabRequest = {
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
export function openTab(tabs: readonly TabRecord[], request: OpenTabRequest): OpenedTab {
  if (request.type === "scratch") return { tabs: withScratch(tabs), activeTabId: scratchTabId };
  if (request.type === "preview" || request.type === "terminal" || request.type === "browser") {
    return openWorkTab(tabs, request);
  }
  if (request.type === "plugin") {
    if ("sessionId" in request) return openWorkTab(tabs, request);
    const id = pluginTabIdFor(request.pluginId, request.pluginPageId);
    const all = tabs.some((tab) => tab.id === id) ? tabs : [...tabs, { id, sessionId: id, ...request }];
    return { tabs: withScratch(all), activeTabId: id };
  }
  const { type, sessionId, title } = "sessionId" in request ? request : documentTabs[request.type];
  const existing = tabs.find((tab) => tab.type === type && tab.sessionId === sessionId);
  const opened = existing ? tabs : [...tabs, { id: sessionId, type, sessionId, title }];
  return { tabs: withScratch(opened), activeTabId: existing?.id ?? sessionId };
}

/** A work tab stands behind its session's tab and the work tabs that this one has already. */
function openWorkTab(tabs: readonly TabRecord[], request: OpenWorkTabRequest): OpenedTab {
  const { sessionId } = request;
  const id = workTabIdFor(request);
  if (tabs.some((tab) => tab.id === id)) return { tabs: withScratch(tabs), activeTabId: id };

  const owned = ownerOf(tabs, request)
    ? tabs
    : [...tabs, { id: sessionId, type: "agent" as const, sessionId, title: "Agent 会话" }];
  let place = owned.indexOf(ownerOf(owned, request)!) + 1;
  while (place < owned.length && isWorkTab(owned[place]!) && owned[place]!.sessionId === sessionId) place++;
  return { tabs: withScratch(owned.toSpliced(place, 0, { id, ...request })), activeTabId: id };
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
