/*
 * Collects the message actions of enabled plugins into a menu. Choosing one opens the plugin's
 * page as a tab and hands it the message reference, together with the text that was selected when
 * the menu opened.
 */
import { isPlacementDeclared, type PluginPageReference } from "@riziro/shared/plugins";
import { useAtomValue, useStore } from "jotai";
import { Puzzle } from "lucide-react";
import { useRef } from "react";
import { useAction } from "../../lib/use-action";
import { openPluginPage } from "../../state/plugins/open-plugin-page";
import { pluginsAtom } from "../../state/plugins/plugins";
import { IconButton } from "../../ui/icon-button";
import { Menu, MenuHeading, MenuItem } from "../../ui/menu";
import { PluginPageIcon } from "./plugin-page-icon";

const LONGEST_SELECTION = 100_000;

/** What plugins offer to do with a message. Their pages get to know which one it is, and what is selected. */
export function MessagePlugins({ reference }: { reference: PluginPageReference }) {
  const store = useStore();
  // A ref is enough, since the text is read only when an item is chosen and needs no new render.
  const selection = useRef("");
  const plugins = useAtomValue(pluginsAtom) ?? [];
  const actions = plugins
    .filter(({ enabled }) => enabled)
    .flatMap((plugin) =>
      (plugin.manifest.contributes.messageActions ?? []).flatMap((action) => {
        // An action whose page is missing, or is not declared for a tab, yields an empty list and
        // so drops out of the menu.
        const page = plugin.manifest.contributes.pages?.find(({ id }) => id === action.pageId);
        return page && isPlacementDeclared(page, "tab") ? [{ plugin, page, ...action }] : [];
      }),
    );
  const { run: open } = useAction("无法打开插件", ({ plugin, page }: (typeof actions)[number]) =>
    openPluginPage(store, {
      pluginId: plugin.manifest.id,
      page,
      placement: "tab",
      reference: { ...reference, ...(selection.current && { selection: selection.current }) },
    }),
  );
  // This must stay below the hooks: React needs the same ones on each render, even when the last
  // action disappears.
  if (actions.length === 0) return null;
  return (
    <Menu
      trigger={<IconButton size="small" label="用插件处理消息" icon={<Puzzle />} />}
      // The menu takes the selection away.
      onOpenChange={(isOpen) => {
        // With nothing selected this is an empty string, and the reference then gets no
        // `selection` at all.
        if (isOpen) selection.current = getSelection()?.toString().slice(0, LONGEST_SELECTION) ?? "";
      }}
    >
      <MenuHeading>用插件处理…</MenuHeading>
      {actions.map((action) => (
        <MenuItem
          key={`${action.plugin.manifest.id}:${action.id}`}
          icon={<PluginPageIcon plugin={action.plugin} page={action.page} />}
          onSelect={() => open(action)}
        >
          {action.title}
        </MenuItem>
      ))}
    </Menu>
  );
}
