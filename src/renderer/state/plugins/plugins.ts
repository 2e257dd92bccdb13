import type { PluginListEntry } from "@riziro/shared/messages";
import { atom } from "jotai";
import { desktopAPI } from "../../lib/desktop-api";
import { followHost } from "../../lib/follow-host";
import { isOwnedByCore } from "../core-target/core-rules";
import { coreTargetStateAtom, type Store } from "../core-target/core-target-atoms";
import { closeTabsOf } from "../sessions/close-tabs-of";
import { openSettingsAtom } from "../settings/settings-dialog";
import { tabsAtom } from "../tabs/tab-atoms";

/** All that are installed; null until they have been read. */
export const pluginsAtom = atom<readonly PluginListEntry[] | null>(null);

/**
 * The plugins that have a say in what the window's agents and conversations do. A Core knows nothing of the plugins
 * here.
 */
export const pluginsAtWorkAtom = atom<readonly PluginListEntry[]>((get) =>
  isOwnedByCore(get(coreTargetStateAtom)) ? [] : (get(pluginsAtom) ?? []),
);

/** What the person reads of a tool, by the name under which agents have it. */
export const pluginToolTitlesAtom = atom((get): ReadonlyMap<string, string> => {
  const tools = (get(pluginsAtom) ?? []).flatMap(({ manifest, toolServer }) =>
    (manifest.contributes.tools ?? []).map(
      ({ id, title }) => [`mcp__${toolServer}__${id}`, `${manifest.name} · ${title}`] as const,
    ),
  );
  return new Map(tools);
});

/** Keeps them as the host has them, and closes the tabs of those that are gone. Returns the end of it. */
export function followPlugins(store: Store): () => void {
  const endOfKeys = desktopAPI.onPluginWantsKey(() => store.set(openSettingsAtom, "channels"));
  const endOfList = followHost<PluginListEntry[]>({
    name: "插件",
    load: desktopAPI.listPlugins,
    subscribe: (_, reload) => desktopAPI.onPluginsChanged(reload),
    take(plugins) {
      store.set(pluginsAtom, plugins);
      const pages = new Set(
        plugins
          .filter(({ enabled }) => enabled)
          .flatMap(({ manifest }) => (manifest.contributes.pages ?? []).map(({ id }) => `${manifest.id}:${id}`)),
      );
      const lost = store
        .get(tabsAtom)
        .filter(({ type, pluginId, pluginPageId }) => type === "plugin" && !pages.has(`${pluginId}:${pluginPageId}`));
      closeTabsOf(
        store,
        lost.map(({ id }) => id),
      );
    },
  });
  return () => {
    endOfKeys();
    endOfList();
  };
}
