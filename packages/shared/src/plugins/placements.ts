import type { PluginPageContribution, PluginPagePlacement } from "@riziro/plugin-api";
import type { InstalledPlugin } from "../messages/types/plugin";

/** Whether the plugin offers the page there. */
export const isPlacementDeclared = (page: PluginPageContribution, placement: PluginPagePlacement): boolean =>
  (page.placements ?? ["tab"]).includes(placement);

/** The pages that can be opened from there. What the person prefers only takes places away. */
export function pagesAt(plugin: InstalledPlugin, entry: "sidebar" | "tab"): readonly PluginPageContribution[] {
  if (!plugin.enabled) return [];
  return (plugin.manifest.contributes.pages ?? []).filter(
    (page) => isPlacementDeclared(page, entry) && (plugin.pagePlacements?.[page.id] ?? entry) === entry,
  );
}
