import { useCallback } from "react";
import { useHostData } from "../../../lib/use-host-data";
import { StatusNotice } from "../../../ui/status-notice";
import { loadCapabilityItems } from "./capability-items";
import { CapabilityPicker } from "./capability-picker";
import type { PresetFormValues } from "./form-values";

interface CapabilityPartProps {
  values: PresetFormValues;
  onChange(change: Partial<PresetFormValues>): void;
  /** Undefined offers what all workspaces share. */
  workspaceSlug: string | undefined;
}

export function CapabilityPart({ values, onChange: change, workspaceSlug }: CapabilityPartProps) {
  const load = useCallback(() => loadCapabilityItems(workspaceSlug), [workspaceSlug]);
  const { value, failure, reload } = useHostData("可选的 Skill 与 MCP", load);
  if (failure) return <StatusNotice message={failure} onRetry={reload} />;
  return (
    <>
      <CapabilityPicker
        title="Skill"
        description="Agent 只会看到这里允许的 Skill。"
        items={value?.skills ?? null}
        allowed={values.skillSlugs}
        emptyHint="还没有 Skill"
        onChange={(skillSlugs) => change({ skillSlugs })}
      />
      <CapabilityPicker
        title="MCP 服务器"
        description="Agent 只能调用这里允许的服务器。"
        items={value?.mcpServers ?? null}
        allowed={values.mcpServerNames}
        emptyHint="还没有 MCP 服务器"
        onChange={(mcpServerNames) => change({ mcpServerNames })}
      />
    </>
  );
}
