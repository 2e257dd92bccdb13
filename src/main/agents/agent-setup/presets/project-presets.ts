/** A project's presets arrive by clone and pull, and say what an agent is told and may do. Each waits for approval. */
import type { AgentWorkspace, ProjectClaim } from "@riziro/shared/messages";
import { BUILTIN_PRESET_STANDARD, type AgentPreset } from "@riziro/shared/presets";
import type { Sessions } from "../../../workplace/sessions";
import { configFrom, type WorkspacePresetConfig, type WorkspacePresetFiles } from "./workspace-files";
import type { PresetFileStore, WorkspacePresetChange } from "./workspace-store";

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
function claimsOfChoice({ name, keys }: typeof DEFAULT, document: Record<string, unknown>): ProjectClaim[] {
  const made = keys.filter((key) => [document[key] ?? []].flat().length > 0).map((key) => [key, document[key]]);
  return made.length > 0 ? [{ kind: "preset", value: JSON.stringify({ name, ...Object.fromEntries(made) }) }] : [];
}

export function withApprovedPresets(store: PresetFileStore, sessions: Pick<Sessions, "listWorkspaces" | "approvals">) {
  const { approvals } = sessions;
  const workspaceOf = (slug: string | undefined) => sessions.listWorkspaces().find((one) => one.slug === slug);

  /** The default that was allowed last holds until another is allowed: the standard preset may be looser than it. */
  function lastAllowedDefault(workspace: AgentWorkspace): Record<string, unknown> | undefined {
    return approvals
      .allowedIn(workspace)
      .flatMap(({ kind, value }) => (kind === "preset" ? [JSON.parse(value) as Record<string, unknown>] : []))
      .findLast(({ id, name }) => id === undefined && name === DEFAULT.name);
  }

  /** A project that no longer names a default asks for the standard one. */
  function askedBy(workspace: AgentWorkspace): Record<string, unknown> {
    const { document } = store.read(workspace.slug);
    const isDropped = claimsOfChoice(DEFAULT, document).length === 0 && lastAllowedDefault(workspace);
    return isDropped ? { ...document, defaultPresetId: BUILTIN_PRESET_STANDARD } : document;
  }

  approvals.addSource((workspace) => [
    ...store.read(workspace.slug).config.presets.map(claimOf),
    ...CHOICES.flatMap((choice) => claimsOfChoice(choice, askedBy(workspace))),
  ]);

  function read(slug: string | undefined) {
    const files = store.read(slug);
    const workspace = workspaceOf(slug);
    if (!workspace?.rootPath) return { ...files, waiting: [] };
    const waits = (claim: ProjectClaim) => !approvals.isApproved(workspace, claim);
    const waiting = files.config.presets.filter((preset) => waits(claimOf(preset)));
    const presets = files.config.presets.filter((preset) => !waiting.includes(preset));
    const asked = askedBy(workspace);
    const ignored = CHOICES.filter((choice) => claimsOfChoice(choice, asked).some(waits));
    const allowed = Object.entries(asked).filter(([key]) => !ignored.some(({ keys }) => keys.includes(key)));
    const held = ignored.includes(DEFAULT) ? lastAllowedDefault(workspace) : undefined;
    return { ...files, config: configFrom({ ...Object.fromEntries(allowed), ...held }, presets), waiting };
  }

  const claimsIn = ({ config, document }: WorkspacePresetFiles) => [
    ...config.presets.map(claimOf),
    ...CHOICES.flatMap((choice) => claimsOfChoice(choice, document)),
  ];

  /**
   * `change` sees what is in force here. What the person changes needs no approval, and takes the place of what was
   * there before; the rest of what the project asks for goes on waiting.
   */
  async function write(
    slug: string,
    operation: string,
    change: (config: WorkspacePresetConfig) => WorkspacePresetChange,
  ): Promise<void> {
    let former: ProjectClaim[] = [];
    let wanted: WorkspacePresetChange = {};
    const files = await store.write(slug, operation, (current) => {
      const { config, waiting } = read(slug);
      const isWaiting = (id: string) => waiting.some((preset) => preset.id === id);
      former = claimsIn(current);
      wanted = change(config);
      const { presets, disabledGlobalPresetIds, disabledWorkspacePresetIds, ...ofDefault } = wanted;
      const ownIds = disabledWorkspacePresetIds ?? config.disabledWorkspacePresetIds;
      return {
        ...ofDefault,
        ...(presets && { presets: [...presets, ...waiting] }),
        ...((disabledGlobalPresetIds || disabledWorkspacePresetIds) && {
          disabledGlobalPresetIds: disabledGlobalPresetIds ?? config.disabledGlobalPresetIds,
          disabledWorkspacePresetIds: [...ownIds, ...current.config.disabledWorkspacePresetIds.filter(isWaiting)],
        }),
      };
    });

    const workspace = workspaceOf(slug);
    if (!workspace?.rootPath) return;
    const isIn = (claims: ProjectClaim[], { value }: ProjectClaim) => claims.some((claim) => claim.value === value);
    const present = claimsIn(files);
    const chosen = [
      ...(wanted.defaultReference === undefined ? [] : claimsOfChoice(DEFAULT, files.document)),
      ...(wanted.disabledGlobalPresetIds || wanted.disabledWorkspacePresetIds
        ? claimsOfChoice(SWITCHED_OFF, files.document)
        : []),
    ];
    for (const claim of former) if (!isIn(present, claim)) approvals.withdraw(workspace, claim);
    for (const claim of present) if (!isIn(former, claim) || isIn(chosen, claim)) approvals.approve(workspace, claim);
  }
  return { read, write };
}
