import type { AgentPreset } from "@riziro/shared/presets";
import { useCallback } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { useCapabilityData } from "../sharing";

interface PresetsOfPlace {
  presets: readonly AgentPreset[];
  /** Empty when there is none. */
  defaultId: string;
  /** Files that should hold a preset, and cannot be read. */
  damagedFiles: readonly string[];
}

export type PresetsData = ReturnType<typeof usePresets>;

/** Those that the workspace can use or could use; without one, the global ones. */
export function usePresets(workspaceSlug: string | undefined) {
  const load = useCallback(async (): Promise<PresetsOfPlace> => {
    if (workspaceSlug === undefined) {
      return { presets: await desktopAPI.listGlobalAgentPresets(), defaultId: "", damagedFiles: [] };
    }
    const [presets, defaultId, damagedFiles] = await Promise.all([
      desktopAPI.listAgentPresets(workspaceSlug, true),
      desktopAPI.getDefaultAgentPreset(workspaceSlug),
      // An older Core does not tell.
      desktopAPI.listDamagedPresets(workspaceSlug).catch((): string[] => []),
    ]);
    return { presets, defaultId, damagedFiles };
  }, [workspaceSlug]);
  return useCapabilityData("Agent 预设", load);
}
