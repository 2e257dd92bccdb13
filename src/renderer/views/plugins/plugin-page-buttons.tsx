/*
 * Draws an icon button for each plugin page offered at one place, the sidebar or the tab bar. The
 * same `entry` selects the pages, places the tooltip and is passed on as the placement when a page
 * is opened.
 */
import { pagesAt } from "@riziro/shared/plugins";
import { useAtomValue, useStore } from "jotai";
import { PluginPageIcon } from "../../controls/plugins/plugin-page-icon";
import { useAction } from "../../lib/use-action";
import { openPluginPage } from "../../state/plugins/open-plugin-page";
import { pluginsAtom } from "../../state/plugins/plugins";
import { IconButton } from "../../ui/icon-button";

/** A button for each page that plugins offer there. */
export function PluginPageButtons({ entry }: { entry: "sidebar" | "tab" }) {
  const store = useStore();
  // The atom may have no list yet; then there are no buttons.
  const plugins = useAtomValue(pluginsAtom) ?? [];
  const { run: open } = useAction("无法打开插件", (pluginId: string, page: { id: string; title: string }) =>
    openPluginPage(store, { pluginId, page, placement: entry }),
  );
  // Flattened, so a plugin without pages here adds nothing. The key joins both ids, since two
  // plugins may use the same page id.
  return plugins.flatMap((plugin) =>
    pagesAt(plugin, entry).map((page) => (
      <IconButton
        key={`${plugin.manifest.id}:${page.id}`}
        label={page.title}
        tooltipSide={entry === "tab" ? "bottom" : "right"}
        icon={<PluginPageIcon plugin={plugin} page={page} />}
        onClick={() => open(plugin.manifest.id, page)}
      />
    )),
  );
}
