/** A project's presets arrive by clone and pull, and say what an agent is told and may do. Each waits for approval. */
import type { AgentWorkspace, ProjectClaim } from "@riziro/shared/messages";
import type { AgentPreset, PresetReference } from "@riziro/shared/presets";
import type { Sessions } from "../../sessions";
import { configFrom, type WorkspacePresetFiles } from "./workspace-files";
import type { PresetFileStore } from "./workspace-store";

/** All that its file says, and nothing of where it lies. */
function claimOf({ scope: _, workspaceSlug: __, isBuiltin: ___, name, ...rest }: AgentPreset): ProjectClaim {
  return { kind: "preset", value: JSON.stringify({ name, ...rest }) };
}

/** The keys of `_config.json` that decide which preset a session gets: with its own switched off, it gets another. */
const DEFAULT = {
  name: "默认预设",
  keys: ["defaultPresetId", "defaultPresetReference", "defaultPresetExplicitlyCleared"],
};
const SWITCHED_OFF = { name: "停用的预设", keys: ["disabledGlobalPresetIds", "disabledWorkspacePresetIds"] };
const CHOICES = [DEFAULT, SWITCHED_OFF];

/** None where the project leaves the choice alone. */
function claimsOfChoice({ name, keys }: typeof DEFAULT, { document }: WorkspacePresetFiles): ProjectClaim[] {
  const made = keys.filter((key) => [document[key] ?? []].flat().length > 0).map((key) => [key, document[key]]);
  return made.length > 0 ? [{ kind: "preset", value: JSON.stringify({ name, ...Object.fromEntries(made) }) }] : [];
}

export function withApprovedPresets(store: PresetFileStore, sessions: Pick<Sessions, "listWorkspaces" | "approvals">) {
  const { approvals } = sessions;
  const workspaceOf = (slug: string | undefined) => sessions.listWorkspaces().find((one) => one.slug === slug);
  approvals.addSource(({ slug }: AgentWorkspace) => {
    const files = store.read(slug);
    return [...files.config.presets.map(claimOf), ...CHOICES.flatMap((choice) => claimsOfChoice(choice, files))];
  });

  function read(slug: string | undefined) {
    const files = store.read(slug);
    const workspace = workspaceOf(slug);
    const waits = (claim: ProjectClaim) => workspace && !approvals.isApproved(workspace, claim);
    const waiting = files.config.presets.filter((preset) => waits(claimOf(preset)));
    const presets = files.config.presets.filter((preset) => !waiting.includes(preset));
    const ignored = CHOICES.filter((choice) => claimsOfChoice(choice, files).some(waits)).flatMap(({ keys }) => keys);
    const allowed = Object.entries(files.document).filter(([key]) => !ignored.includes(key));
    return { ...files, config: configFrom(Object.fromEntries(allowed), presets), waiting };
  }

  /** The person's own choice needs no approval, and takes the place of the one before. */
  async function writeDefault(slug: string, reference: PresetReference | undefined): Promise<void> {
    const former = claimsOfChoice(DEFAULT, store.read(slug));
    await store.writeDefault(slug, reference);
    const workspace = workspaceOf(slug);
    if (!workspace) return;
    for (const claim of former) approvals.withdraw(workspace, claim);
    for (const claim of claimsOfChoice(DEFAULT, store.read(slug))) approvals.approve(workspace, claim);
  }
  return { read, writeDefault };
}
