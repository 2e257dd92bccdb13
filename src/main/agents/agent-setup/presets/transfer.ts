/** Presets travel between installations as one file, which anybody may have written. */
import { statSync } from "node:fs";
import { readFile } from "node:fs/promises";
import { join } from "node:path";
import type { DesktopRuntime, DesktopWindow } from "@riziro/desktop";
import { atomicWriteFile } from "@riziro/storage/files";
import { isRecord } from "@riziro/shared";
import type { PresetImportResult } from "@riziro/shared/messages";
import { readPresetDraft, type AgentPreset, type PresetDraft } from "@riziro/shared/presets";
import { withoutMark } from "@riziro/shared/text-encoding";

const FORMAT = "riziro.agent-presets";
/**
 * Compared with `!==` on import, so a file whose version is the string "1" is refused as well.
 */
const VERSION = 1;
const CLASH_SUFFIX = "（导入）";
/**
 * 4 * 1,048,576 = 4,194,304 bytes; a file of exactly that size still passes.
 */
const LARGEST_BYTES = 4 * 2 ** 20;
const filters = [{ name: "Riziro 预设", extensions: ["json"] }];

class PresetImportError extends Error {}

export interface TransferPorts {
  dialogs: Pick<DesktopRuntime["dialogs"], "openFiles" | "saveFile">;
  homeDir: string;
}

/** Whoever has the presets of the workspaces. */
interface PresetKeeper {
  listAll(slug: string): readonly AgentPreset[] | Promise<readonly AgentPreset[]>;
  createIn(slug: string, draft: PresetDraft): Promise<AgentPreset>;
  portable(preset: AgentPreset, slug: string): PresetDraft;
}

export type PresetTransfer = ReturnType<typeof createPresetTransfer>;

export function createPresetTransfer(keeper: PresetKeeper, ports: TransferPorts) {
  const { dialogs, homeDir } = ports;

  async function importText(slug: string, text: string): Promise<PresetImportResult> {
    // A refused file throws here, before the keeper is asked for anything, so it leaves no preset
    // behind.
    const drafts = readPresetFile(text);
    const names = new Set((await keeper.listAll(slug)).map(({ name }) => name));
    const imported: AgentPreset[] = [];
    const renamedNames: string[] = [];
    // One after the other, since each new name has to be known before the next draft is compared.
    // Two drafts "A" in a workspace without one become "A" and "A（导入）", and `renamedNames` holds
    // "A".
    for (const draft of drafts) {
      const isTaken = names.has(draft.name);
      if (isTaken) renamedNames.push(draft.name);
      const preset = await keeper.createIn(slug, { ...draft, name: draft.name + (isTaken ? CLASH_SUFFIX : "") });
      // The keeper's answer counts, not the name that was asked for.
      names.add(preset.name);
      imported.push(preset);
    }
    console.info(`[Agent 预设] 已导入 ${imported.length} 个预设: ${imported.map(({ name }) => name).join(" / ")}`);
    return { imported, renamedNames };
  }

  return {
    /** Null when the person has thought better of it. */
    async importInto(slug: string, window: DesktopWindow): Promise<PresetImportResult | null> {
      const [path] = await dialogs.openFiles({ window, title: "导入 Agent 预设", filters });
      if (!path) return null;
      // The size is asked for first, so that a huge file is never loaded into memory.
      if (statSync(path).size > LARGEST_BYTES) throw new PresetImportError("文件过大，不是预设导出文件");
      return importText(slug, await readFile(path, "utf8"));
    },

    async exportFrom(slug: string, presetIds: readonly string[], window: DesktopWindow): Promise<string | null> {
      // The order is that of the keeper's list, not of `presetIds`; ids it does not know drop out.
      const chosen = (await keeper.listAll(slug)).filter(({ id }) => presetIds.includes(id));
      const [first] = chosen;
      if (!first) throw new Error("没有可以导出的预设");
      // A single preset lends the file its name, without characters that file systems refuse:
      // "a/b:c" becomes "a_b_c".
      const name = chosen.length === 1 ? first.name.replace(/[\\/:*?"<>|\p{Cc}]/gu, "_") : "Riziro 预设";
      const path = await dialogs.saveFile({
        window,
        title: "导出 Agent 预设",
        filters,
        suggestedPath: join(homeDir, `${name}.json`),
      });
      if (path === undefined) return null;
      const presets = chosen.map((preset) => keeper.portable(preset, slug));
      await atomicWriteFile(path, `${JSON.stringify({ format: FORMAT, version: VERSION, presets }, null, 2)}\n`, 0o644);
      return path;
    },
  };
}

/** All of it is looked at before anything is made of it. */
function readPresetFile(text: string): PresetDraft[] {
  const refuse = (message: string) => {
    throw new PresetImportError(message);
  };
  const { format, version, presets } = parsed();
  if (format !== FORMAT) refuse(`不是 Riziro 预设导出文件（format 应为 ${FORMAT}）`);
  if (version !== VERSION) refuse(`导出文件版本不受支持: ${String(version)}（当前支持 ${VERSION}）`);
  // The `return` is for the compiler: a bare call of `refuse`, which has no type annotation, would
  // not narrow `presets` to an array below.
  if (!Array.isArray(presets)) return refuse("导出文件缺少 presets 数组")!;
  if (presets.length === 0) refuse("导出文件不包含任何预设");
  return presets.map((entry, index) => {
    try {
      // People count from one: the entry at index 0 is reported as "第 1 个预设".
      return readPresetDraft(entry, `第 ${index + 1} 个预设`);
    } catch (error) {
      return refuse((error as Error).message)!;
    }
  });

  function parsed(): Record<string, unknown> {
    let value: unknown;
    try {
      // JSON.parse fails on a leading byte order mark, which some editors write.
      value = JSON.parse(withoutMark(text));
    } catch {
      refuse("文件不是合法的 JSON");
    }
    // An array gets through as well; having no `format`, it is refused by the format check, whose
    // message says more. Null, numbers and strings end here.
    return isRecord(value) || Array.isArray(value)
      ? (value as Record<string, unknown>)
      : refuse("文件内容必须是 JSON 对象")!;
  }
}
