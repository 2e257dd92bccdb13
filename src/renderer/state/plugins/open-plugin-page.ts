import type { PluginPageReference } from "@riziro/shared/plugins";
import { desktopAPI } from "../../lib/desktop-api";
import { notePlace } from "../../lib/hands";
import type { Store } from "../core-target/core-target-atoms";
import { openHere } from "../sessions/open-session";
import { settingsOpenAtom } from "../settings/settings-dialog";
import { currentSessionIdAtom, tabMruAtom, tabsAtom } from "../tabs/tab-atoms";
import { isSessionTab } from "../tabs/tab-record";

interface PluginPageRequest {
  pluginId: string;
  page: { id: string; title: string };
  /** From where it is opened. */
  placement: "tab" | "sidebar" | "settings";
  /** Else it is about the session in front or, behind a page that belongs to none, about the last one. */
  reference?: PluginPageReference;
}

/** Opens a page of a plugin beside the conversations. Rejects with the host's words when it cannot be opened there. */
export async function openPluginPage(store: Store, request: PluginPageRequest): Promise<void> {
  const place = notePlace();
  const { pluginId, page, placement } = request;
  const reference = request.reference ?? referenceInFront(store);
  await desktopAPI.activatePluginPage(pluginId, page.id, reference, placement);
  const tab = { type: "plugin", pluginId, pluginPageId: page.id, title: page.title } as const;
  if (openHere(store, { ...tab, ...(reference && { sessionId: reference.sessionId }) }, place))
    store.set(settingsOpenAtom, false);
}

function referenceInFront(store: Store): PluginPageReference | undefined {
  const sessions = store.get(tabsAtom).filter(isSessionTab);
  const owner = [store.get(currentSessionIdAtom), ...store.get(tabMruAtom)]
    .map((id) => sessions.find(({ sessionId }) => sessionId === id))
    .find((tab) => tab !== undefined);
  return owner && { kind: owner.type, sessionId: owner.sessionId };
}
