/*
 * Stores the editor's changes through the host, as an update of an existing preset or as a new
 * one, for one workspace or for all.
 */
import type { PresetUpdate } from "@riziro/shared/messages";
import type { AgentPreset } from "@riziro/shared/presets";
import { desktopAPI } from "../../../lib/desktop-api";

interface PresetPlace {
  /** Undefined makes a new one. */
  preset: AgentPreset | undefined;
  isGlobal: boolean;
  /**
   * Must be given unless isGlobal is true; the workspace calls rely on it.
   */
  workspaceSlug: string | undefined;
}

export function savePreset(
  { preset, isGlobal, workspaceSlug }: PresetPlace,
  name: string,
  changes: PresetUpdate,
): Promise<AgentPreset> {
  if (preset) {
    return isGlobal
      ? desktopAPI.updateGlobalAgentPreset(preset.id, changes)
      : desktopAPI.updateAgentPreset(workspaceSlug!, preset.id, changes);
  }
  // What was never there cannot have been cleared.
  const given = Object.fromEntries(Object.entries(changes).filter(([, value]) => value !== null));
  // The name goes last, so it is present whatever the changes hold.
  const input = { ...given, name };
  return isGlobal ? desktopAPI.createGlobalAgentPreset(input) : desktopAPI.createAgentPreset(workspaceSlug!, input);
}
