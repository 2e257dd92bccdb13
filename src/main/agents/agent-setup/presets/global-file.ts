/** The person's own presets that all workspaces may use. */
import { createJsonDocument, onceAMoment } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import { PresetResolutionError, type AgentPreset, type GlobalPresets } from "@riziro/shared/presets";
import type { MergeContext } from "../../../application/backup";
import { presetFrom, storedPreset, textsOf } from "./stored-preset";

/**
 * The entries stay `unknown` and other keys are allowed, so that whatever the file holds beyond
 * the known fields can be written back.
 */
type Stored = Record<string, unknown> & { presets: unknown[] };

/**
 * Entries that fail this are not shown as presets, but they are not thrown away either: `change`
 * and `merge` both write them back.
 */
const isPreset = (stored: unknown): stored is Record<string, unknown> =>
  isRecord(stored) && textsOf([stored.id, stored.name]).length === 2;

export function openGlobalPresetFile(path: string) {
  const damage = `全局预设文件无法读取，请修复或移走: ${path}`;
  const file = createJsonDocument<Stored>({
    path,
    initial: () => ({ version: 1, presets: [], workspaceScopes: {} }),
    parse(stored) {
      // Only the outer shape is demanded. A single unfit entry is left to `isPreset`, so it does
      // not cost the person all the other presets.
      if (!isRecord(stored) || !Array.isArray(stored.presets)) throw new Error("no presets");
      return stored as Stored;
    },
  });

  // Keeps the order of the entries that pass `isPreset`; `change` relies on that to get from a
  // preset back to its stored form. Scopes that are no record count as none.
  function presetsIn({ presets, workspaceScopes }: Stored): GlobalPresets {
    const scopes = Object.entries(isRecord(workspaceScopes) ? workspaceScopes : {});
    return {
      presets: presets.filter(isPreset).map((stored) => presetFrom(stored, { scope: "user-global" })),
      workspaceScopes: Object.fromEntries(scopes.map(([id, slugs]) => [id, textsOf(slugs)])),
    };
  }

  // Just this read goes through `onceAMoment`. `merge` and `change` ask the file itself, so what
  // they write back builds on its content and not on a result kept from before.
  const read = onceAMoment((): GlobalPresets & { damage?: string } => {
    const { state, value } = file.read();
    return { ...presetsIn(value), ...(state === "damaged" && { damage }) };
  });

  return {
    /** The built-in presets work on while the file is damaged; `damage` says why the others are missing. */
    read: () => read(path),

    /** Takes in what is not here yet of another computer's file. */
    merge(packed: unknown, { renamedSlugs, keepOwn }: Pick<MergeContext, "renamedSlugs" | "keepOwn">): boolean {
      const { state, value } = file.read();
      if (state === "damaged") throw new PresetResolutionError("PRESET_WRITE_FAILED", damage);
      const { presets: foreign = [], workspaceScopes: foreignScopes } = isRecord(packed) ? packed : {};
      // An id that is already here wins: its foreign entry is skipped and its foreign scopes with
      // it.
      const known = new Set(value.presets.filter(isPreset).map(({ id }) => id));
      const packedPresets = presetsIn({ presets: Array.isArray(foreign) ? foreign : [] }).presets;
      // Called with both lists before the newcomers are picked out, hence also when the merge then
      // finds nothing to add.
      keepOwn(presetsIn(value).presets, packedPresets);
      // The raw entries are taken, not the parsed presets, so that fields unknown here survive the
      // move.
      const newcomers = (Array.isArray(foreign) ? foreign : []).filter(isPreset).filter(({ id }) => !known.has(id));
      if (newcomers.length === 0) return false;
      // Workspaces may have got other slugs on the way in. With "work" renamed to "work-2", a
      // newcomer's list ["work", "home"] becomes ["work-2", "home"]. A newcomer without a list
      // gets none and is thus offered to all workspaces.
      const scopes = Object.entries(isRecord(foreignScopes) ? foreignScopes : {})
        .filter(([id]) => newcomers.some((one) => one.id === id))
        .map(([id, slugs]) => [id, textsOf(slugs).map((slug) => renamedSlugs.get(slug) ?? slug)]);
      const { workspaceScopes } = value;
      file.write({
        ...value,
        presets: [...value.presets, ...newcomers],
        workspaceScopes: { ...(isRecord(workspaceScopes) && workspaceScopes), ...Object.fromEntries(scopes) },
      });
      return true;
    },

    /** What is not named stays as it is, and so does what we do not understand. */
    change(changeOf: (current: GlobalPresets) => Partial<GlobalPresets>): void {
      const { state, value } = file.read();
      // Writing now would replace a file that a person may still be able to repair.
      if (state === "damaged") throw new PresetResolutionError("PRESET_WRITE_FAILED", damage);
      const current = presetsIn(value);
      const { presets = current.presets, workspaceScopes = current.workspaceScopes } = changeOf(current);
      const known = value.presets.filter(isPreset);
      // `known` and `current.presets` come from the same filter, so equal indexes mean the same
      // preset. It is found by object identity: one handed back untouched keeps its stored entry
      // with all unknown fields, whereas a new object gives index -1 and is stored afresh.
      // `changeOf` must therefore replace a preset it edits; a change made inside the old object
      // would be lost.
      const entryOf = (preset: AgentPreset) => known[current.presets.indexOf(preset)] ?? storedPreset(preset);
      const strange = value.presets.filter((stored) => !isPreset(stored));
      file.write({ ...value, presets: [...presets.map(entryOf), ...strange], workspaceScopes });
    },
  };
}
