/** Where a preset is in use, and so whether it can go. */
import type { PresetReferenceBlocker, PresetReferenceReport } from "@riziro/shared/messages";
import {
  presetReferenceTo,
  PresetResolutionError,
  validatePresetReference,
  type AgentPreset,
  type PresetReference,
} from "@riziro/shared/presets";
import type { Sessions } from "../../../workplace/sessions";
import type { PresetCatalog } from "./catalog";

/** Whatever runs under a preset. */
export interface PresetUser {
  id: string;
  workspaceId?: string | null | undefined;
  presetId?: string | null | undefined;
  presetReference?: PresetReference | null | undefined;
}

interface ReferencePorts {
  sessions: Pick<Sessions, "listWorkspaces" | "listSessions">;
  listAutomations(): readonly PresetUser[];
}

export type ReferenceReports = ReturnType<typeof createReferenceReports>;

/**
 * Compares id and scope, and leaves workspaceSlug out. Two missing references count as the same,
 * so at least one side should be known to exist.
 */
export const isSamePreset = (one: PresetReference | null | undefined, other: PresetReference | null | undefined) =>
  one?.presetId === other?.presetId && one?.presetScope === other?.presetScope;

export function createReferenceReports(catalog: PresetCatalog, { sessions, listAutomations }: ReferencePorts) {
  /** Earlier versions named a preset by its id alone. */
  function referenceOf({ presetId, presetReference }: PresetUser, slug: string): PresetReference | undefined {
    // The full reference wins over a bare id, even where the two differ.
    if (presetReference) return presetReference;
    // A bare id is looked up among the presets of the user's workspace. Without an id, or with one
    // that is not there, the result is undefined, and the user counts for no preset.
    const preset = catalog.listAll(slug).find(({ id }) => id === presetId);
    return preset && presetReferenceTo(preset, slug);
  }

  // Goes through each workspace, collects who uses the preset there, and makes one blocker for
  // each reason that has users. Presets derived from this one are not part of it; refuseWhileBase
  // asks about those.
  function reportOn(given: PresetReference): PresetReferenceReport {
    const reference = validatePresetReference(given);
    // Called for its failure alone, as the result is dropped.
    catalog.find(reference);
    const isOwn = reference.presetScope === "workspace";
    const isIt = (preset: AgentPreset | undefined) =>
      preset !== undefined && isSamePreset(presetReferenceTo(preset, reference.workspaceSlug), reference);
    // Read once and then filtered for each workspace.
    const users = {
      // A session in which nothing was sent follows the default: it is not yet anybody's work.
      session: sessions.listSessions(true).filter(({ draft }) => !draft),
      automation: listAutomations(),
    };

    const places = sessions.listWorkspaces().map(({ id, slug, name }) => {
      // A user whose workspaceId matches no listed workspace appears in no blocker.
      const idsOf = (reason: keyof typeof users) =>
        (users[reason] as readonly PresetUser[])
          .filter((user) => user.workspaceId === id && isSamePreset(referenceOf(user, slug), reference))
          .map((user) => user.id);
      // A default has no id of its own, so the slug stands in its place. The move of a default in
      // the rebinding therefore ignores the id it is given.
      const objects: Record<PresetReferenceBlocker["reason"], string[]> = {
        "workspace-default": isIt(catalog.defaultOf(slug)) ? [slug] : [],
        session: idsOf("session"),
        automation: idsOf("automation"),
      };
      // A preset of a workspace has no switch that is looked at here and counts as active. A
      // shared one is active where the workspace has it enabled.
      const isActive = isOwn || catalog.listAll(slug).some((preset) => preset.enabledInWorkspace && isIt(preset));
      return { workspaceSlug: slug, workspaceName: name, isActive, objects };
    });
    // A workspace with the preset as its default and in two sessions gives two blockers, with
    // counts of 1 and 2. Users in a workspace where it is inactive block too, marked as such.
    const blockers = places.flatMap(({ isActive, objects, ...workspace }) =>
      Object.entries(objects).flatMap(([reason, objectIds]): PresetReferenceBlocker[] => {
        if (objectIds.length === 0) return [];
        const status = isActive ? "active" : "inactive";
        const found = { reason: reason as PresetReferenceBlocker["reason"], objectIds, objectCount: objectIds.length };
        return [{ ...workspace, status, ...found, actions: ["rebind", "disable", "inspect"] }];
      }),
    );
    // The scopes name the workspaces in which a shared preset is enabled, used or not. Enabled but
    // unused, it appears here and blocks nothing.
    return withBlockers(blockers, {
      preset: reference,
      workspaceScopes: places.flatMap(({ workspaceSlug, workspaceName, isActive }) =>
        !isOwn && isActive ? { workspaceSlug, workspaceName } : [],
      ),
    });
  }

  /** The presets that are built on this one. They could not be used without it. */
  function derivedFrom(reference: PresetReference): AgentPreset[] {
    const { presetScope, workspaceSlug } = reference;
    // A workspace's preset is looked for as a base in its own workspace, a shared one in all of
    // them. The global presets are searched in either case.
    const slugs = presetScope === "workspace" ? [workspaceSlug] : sessions.listWorkspaces().map(({ slug }) => slug);
    const ofWorkspaces = slugs.flatMap((slug) => catalog.workspaces.read(slug).config.presets);
    return [...catalog.global.read().presets, ...ofWorkspaces].filter(({ basePresetReference }) =>
      isSamePreset(basePresetReference, reference),
    );
  }

  return {
    reportOn,
    referenceOf,
    // Throws with the names of the derived presets, and returns quietly when there are none. It
    // has to be called apart from reportOn, whose canDelete knows nothing of derived presets.
    refuseWhileBase(reference: PresetReference): void {
      const names = derivedFrom(reference).map(({ name }) => `「${name}」`);
      if (names.length === 0) return;
      const message = `${names.join("、")}继承自这个预设，请先让它们改为继承别的预设`;
      throw new PresetResolutionError("PRESET_DELETE_BLOCKED", message);
    },
    /** A workspace's default alone can be another preset at any time. */
    isWorkedWith: (reference: PresetReference) =>
      reportOn(reference).blockers.some(({ reason }) => reason !== "workspace-default"),
  };
}

/** The report with only these: what stands in the way of one step, and not of another. */
export function withBlockers(
  blockers: PresetReferenceBlocker[],
  { preset, workspaceScopes }: Pick<PresetReferenceReport, "preset" | "workspaceScopes">,
): PresetReferenceReport {
  // Adds up the users, not the blockers: counts of 1 and 2 give 3. Both this and canDelete follow
  // from the blockers passed in, so a narrowed list gets figures that fit it.
  const totalCount = blockers.reduce((total, { objectCount }) => total + objectCount, 0);
  return { preset, blockers, workspaceScopes, totalCount, canDelete: blockers.length === 0 };
}
