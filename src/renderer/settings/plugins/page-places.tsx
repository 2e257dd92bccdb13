import type { PluginListEntry, PluginPagePreference } from "@riziro/shared/messages";
import { isPlacementDeclared } from "@riziro/shared/plugins";
import { desktopAPI } from "../../lib/desktop-api";
import { Select } from "../../ui/select";
import { report, useIsChanging, usePluginChange } from "./plugin-change";

const places = ["sidebar", "tab"] as const;
const labels = { default: "默认", hidden: "隐藏", sidebar: "侧边栏", tab: "标签栏" };

/** Where the plugin's pages can be opened from: the person takes places away, and adds none. */
export function PagePlaces({ plugin: { manifest, pagePlacements } }: { plugin: PluginListEntry }) {
  const isChanging = useIsChanging();
  const { run: place } = usePluginChange(
    "入口位置更新失败",
    async (pageId: string, preference: PluginPagePreference | null) =>
      report(await desktopAPI.setPluginPagePlacement(manifest.id, pageId, preference)),
  );
  const pages = (manifest.contributes.pages ?? []).flatMap((page) => {
    const declared = places.filter((entry) => isPlacementDeclared(page, entry));
    return declared.length > 0 ? [{ ...page, choices: ["default", "hidden", ...declared] as const }] : [];
  });
  if (pages.length === 0) return null;
  return (
    <div className="flex flex-col gap-2 [--choice-width:auto]">
      <p className="text-caption text-muted-foreground">入口位置：只能收窄插件声明的入口；隐藏后插件静默生效。</p>
      {pages.map(({ id, title, choices }) => (
        <div key={id} className="flex items-center justify-between gap-3">
          <span className="one-line min-w-0 text-control">{title}</span>
          <Select
            aria-label={`${title} 的入口位置`}
            options={choices.map((value) => ({ value, label: labels[value] }))}
            value={pagePlacements?.[id] ?? "default"}
            disabled={isChanging}
            onChange={(value) => place(id, value === "default" ? null : value)}
          />
        </div>
      ))}
    </div>
  );
}
