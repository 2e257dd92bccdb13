/** A project's presets arrive by clone and pull, and say what an agent is told and may do. Each waits for approval. */
import type { AgentWorkspace, ProjectClaim } from "@riziro/shared/messages";
import type { AgentPreset } from "@riziro/shared/presets";
import type { Sessions } from "../../sessions";
import type { PresetFileStore } from "./workspace-store";

/** All that its file says, and nothing of where it lies. */
function claimOf({ scope: _, workspaceSlug: __, isBuiltin: ___, name, ...rest }: AgentPreset): ProjectClaim {
  return { kind: "preset", value: JSON.stringify({ name, ...rest }) };
}

export function withApprovedPresets(store: PresetFileStore, sessions: Pick<Sessions, "listWorkspaces" | "approvals">) {
  const { approvals } = sessions;
  approvals.addSource(({ slug }: AgentWorkspace) => store.read(slug).config.presets.map(claimOf));

  function read(slug: string | undefined) {
    const files = store.read(slug);
    const workspace = sessions.listWorkspaces().find((one) => one.slug === slug);
    const { presets } = files.config;
    const waiting = presets.filter((preset) => workspace && !approvals.isApproved(workspace, claimOf(preset)));
    const config = { ...files.config, presets: presets.filter((preset) => !waiting.includes(preset)) };
    return { ...files, config, waiting };
  }
  return { ...store, read };
}
