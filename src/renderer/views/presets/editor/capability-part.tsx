/*
 * Lets a person choose which Skills and which servers an agent may use under the preset. The
 * choices are loaded for one workspace or for all, and plugins with tools are added to the servers
 * from shared state. Each picker reports a new allow-list, which goes up as a change of one form
 * value; nothing is kept here. What the bases allow is handed along, so that a picker can show it
 * while the preset has no choice of its own.
 */
import type { PluginListEntry } from "@riziro/shared/messages";
import type { AgentPreset } from "@riziro/shared/presets";
import { useAtomValue } from "jotai";
import { useCallback } from "react";
import { useHostData } from "../../../lib/use-host-data";
import { pluginsAtWorkAtom } from "../../../state/plugins/plugins";
import { StatusNotice } from "../../../ui/status-notice";
import { loadCapabilityItems } from "./capability-items";
import { CapabilityPicker } from "./capability-picker";
import type { PresetFormValues } from "./form-values";
import type { PickerItem } from "./value-picker";

interface CapabilityPartProps {
  values: PresetFormValues;
  /** What the preset's bases have chosen. */
  inherited: Partial<AgentPreset>;
  /**
   * Takes just the fields that differ; the owner of the form merges them into the rest.
   */
  onChange(change: Partial<PresetFormValues>): void;
  /** Undefined offers what all workspaces share. */
  workspaceSlug: string | undefined;
}

export function CapabilityPart({ values, inherited, onChange: change, workspaceSlug }: CapabilityPartProps) {
  // Stays the same function until the workspace changes. Without useCallback every render would
  // hand useHostData another loader.
  const load = useCallback(() => loadCapabilityItems(workspaceSlug), [workspaceSlug]);
  const { value, failure, reload } = useHostData("可选的 Skill 与 MCP", load);
  const plugins = useAtomValue(pluginsAtWorkAtom);
  // A failure replaces both pickers, as one load brings the items of both. Until it is done they
  // get null, and the plugins wait with the servers.
  if (failure) return <StatusNotice message={failure} onRetry={reload} />;
  return (
    <>
      <CapabilityPicker
        title="Skill"
        description="Agent 只会看到这里允许的 Skill。"
        items={value?.skills ?? null}
        allowed={values.skillSlugs}
        inherited={inherited.skillSlugs}
        inheritedFrom={inherited.name}
        emptyHint="还没有 Skill"
        onChange={(skillSlugs) => change({ skillSlugs })}
      />
      <CapabilityPicker
        title="MCP 服务器"
        description="Agent 只能调用这里允许的服务器和插件。"
        items={value && [...value.mcpServers, ...plugins.flatMap(toolsOf)]}
        allowed={values.mcpServerNames}
        inherited={inherited.mcpServerNames}
        inheritedFrom={inherited.name}
        emptyHint="还没有 MCP 服务器"
        onChange={(mcpServerNames) => change({ mcpServerNames })}
      />
    </>
  );
}

/** Agents have the tools of a plugin as those of a server. */
const toolsOf = ({ manifest, enabled, toolServer }: PluginListEntry): PickerItem[] =>
  manifest.contributes.tools?.length
    ? [{ value: toolServer, label: manifest.name, disabled: !enabled, hint: enabled ? "插件" : "插件 · 已停用" }]
    : [];
