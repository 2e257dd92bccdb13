/*
 * Builds the menu entries for one preset from its scope, the list it stands in, and whether it is
 * on or the default. It performs nothing itself: each entry calls the matching deed with the
 * preset.
 */
import { presetScopeOf, type AgentPreset } from "@riziro/shared/presets";
import { Copy, Download, Eye, Globe, Pencil, Snowflake, Star, StarOff, Trash2 } from "lucide-react";
import type { ReactNode } from "react";
import { MenuDivider, MenuItem } from "../../ui/menu";
import { isOn } from "./preset-list";

type Deed = (preset: AgentPreset) => void;

interface PresetMenuProps {
  preset: AgentPreset;
  /** The preset stands in the list of what all workspaces share, and not in that of one workspace. */
  isGlobalList: boolean;
  isDefault: boolean;
  /**
   * All deeds are required, even those that the current list or scope gives no entry for.
   */
  deeds: Record<
    | "edit"
    | "setDefault"
    | "clearDefault"
    | "copy"
    | "freeze"
    | "exportFile"
    | "promote"
    | "chooseWorkspaces"
    | "remove",
    Deed
  >;
}

/** What can be done with one preset, where it stands. */
export function PresetMenu({ preset, isGlobalList, isDefault, deeds }: PresetMenuProps) {
  // In a workspace's list, shared presets can be copied as independent ones, while the workspace's
  // own can be promoted or deleted. In the list of shared presets only opening, choosing
  // workspaces and deleting are offered.
  const scope = presetScopeOf(preset);
  // `disabled` is used for presets that aren't on: they can't become the default, nor can a shared
  // one be copied as an independent one.
  const item = (icon: ReactNode, label: string, deed: Deed, disabled = false) => (
    <MenuItem icon={icon} disabled={disabled} onSelect={() => deed(preset)}>
      {label}
    </MenuItem>
  );
  return (
    <>
      {preset.isBuiltin ? item(<Eye />, "查看", deeds.edit) : item(<Pencil />, "编辑", deeds.edit)}
      {isGlobalList ? (
        item(<Globe />, "生效的工作区…", deeds.chooseWorkspaces)
      ) : (
        <>
          {isDefault
            ? item(<StarOff />, "取消工作区默认", deeds.clearDefault)
            : item(<Star />, "设为工作区默认", deeds.setDefault, !isOn(preset))}
          {item(<Copy />, "复制并修改", deeds.copy)}
          {scope === "user-global" && item(<Snowflake />, "复制为独立副本", deeds.freeze, !isOn(preset))}
          {item(<Download />, "导出…", deeds.exportFile)}
          {scope === "workspace" && item(<Globe />, "提升为全局…", deeds.promote)}
        </>
      )}
      {(scope === "workspace" || isGlobalList) && (
        <>
          <MenuDivider />
          <MenuItem icon={<Trash2 />} tone="danger" onSelect={() => deeds.remove(preset)}>
            删除…
          </MenuItem>
        </>
      )}
    </>
  );
}
