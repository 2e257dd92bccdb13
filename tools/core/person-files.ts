/** What a person chooses or saves in a dialog lies on their desktop: it comes with the request, and goes with the answer. */
import { mkdtemp, readFile, rm } from "node:fs/promises";
import { tmpdir } from "node:os";
import path from "node:path";
import type { MemoryDesktop, MemoryPage } from "@riziro/desktop/memory";
import type { DroppedFile } from "@riziro/shared/messages";
import { saveFiles } from "../../src/main/workplace/sessions/file-drop";

/**
 * Lets a page's file dialogs work for somebody at another machine. Files that come along are laid
 * into a temporary folder and given as the dialog's next answer; a file to be saved goes there too
 * and is read back for the answer. The dialog must have its answer before the page is called.
 */
export function createPersonFiles(page: MemoryPage, { dialogs }: Pick<MemoryDesktop, "dialogs">) {
  async function inFolder<Answer>(work: (folder: string) => Promise<Answer>): Promise<Answer> {
    // A new folder for each request keeps requests apart. It is removed after a failure too.
    const folder = await mkdtemp(path.join(tmpdir(), "core-files-"));
    return work(folder).finally(() => rm(folder, { recursive: true }));
  }
  const choosing = <Answer>(files: DroppedFile[], ask: () => Promise<Answer>): Promise<Answer> =>
    inFolder(async (folder) => {
      const [saved] = await saveFiles(folder, files);
      // The topmost name is chosen: `skill/SKILL.md` gives the folder `skill`, a lone file gives
      // itself.
      dialogs.answerNext("openFiles", [path.join(folder, saved!.filename.split(path.sep)[0]!)]);
      return ask();
    });

  return {
    importSkillFolder: (slug: string, files: DroppedFile[]) =>
      choosing(files, () => page.call("agent:import-skill-folder", slug)),
    importAgentPresets: (slug: string, files: DroppedFile[]) =>
      choosing(files, () => page.call("agent:import-presets", slug)),
    exportAgentPresets: (slug: string, presetIds: string[]): Promise<DroppedFile> =>
      inFolder(async (folder) => {
        const saved = path.join(folder, "presets.json");
        dialogs.answerNext("saveFile", saved);
        await page.call("agent:export-presets", slug, presetIds);
        // The name that the page suggested last, or `presets.json` if it suggested none.
        const filename = path.basename(dialogs.asked("saveFile").at(-1)?.suggestedPath ?? saved);
        return { filename, data: await readFile(saved, "base64") };
      }),
  };
}
