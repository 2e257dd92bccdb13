/** The person's own presets that all workspaces may use. */
import { createJsonDocument } from "@riziro/session-store/files";
import { isRecord } from "@riziro/shared";
import type { GlobalPresets } from "@riziro/shared/presets";
import { presetFrom, textsOf } from "./stored-preset";

export type GlobalPresetFile = ReturnType<typeof openGlobalPresetFile>;
type Stored = Record<string, unknown> & { presets: unknown[] };

export function openGlobalPresetFile(path: string, isReadOnly: () => boolean) {
  const file = createJsonDocument<Stored>({
    path,
    isReadOnly,
    initial: () => ({ version: 1, presets: [], workspaceScopes: {} }),
    parse(stored) {
      if (!isRecord(stored) || !Array.isArray(stored.presets)) throw new Error("no presets");
      return stored as Stored;
    },
  });

  /** The built-in presets work on while the file is damaged; `damage` says why the others are missing. */
  function read(): GlobalPresets & { damage?: string } {
    const { state, value } = file.read();
    const presets = value.presets.filter(isRecord).filter(({ id, name }) => textsOf([id, name]).length === 2);
    const scopes = Object.entries(isRecord(value.workspaceScopes) ? value.workspaceScopes : {});
    return {
      presets: presets.map((stored) => presetFrom(stored, { scope: "user-global" })),
      workspaceScopes: Object.fromEntries(scopes.map(([id, slugs]) => [id, textsOf(slugs)])),
      ...(state === "damaged" && { damage: `全局预设文件无法读取，请修复或移走: ${path}` }),
    };
  }

  return {
    read,
    /** A preset without a list of workspaces is offered to all of them already. */
    offerTo(workspaceSlug: string, presetId: string): void {
      const { workspaceScopes } = read(); // none when the file is damaged, so that is never written over
      const slugs = Object.hasOwn(workspaceScopes, presetId) ? workspaceScopes[presetId] : undefined;
      if (!slugs || slugs.includes(workspaceSlug)) return;
      file.write({
        ...file.read().value,
        workspaceScopes: { ...workspaceScopes, [presetId]: [...slugs, workspaceSlug] },
      });
    },
  };
}
