/** A person chooses files on their desktop, also while a Core owns the data: it gets what was chosen with the request. */
import type { Dialogs, DesktopWindow } from "@riziro/desktop";
import type { DroppedFile, FolderUploadRequest, LeftOutFile, UploadedFolder } from "@riziro/shared/messages";
import { askingFor, type AskForWindow } from "../ask-core";
import type { DesktopAnswers } from "../answered-by-owner";
import { markSelection, type CoreTargets } from "../selection";

export interface FolderContent {
  name: string;
  files: DroppedFile[];
  leftOut: LeftOutFile[];
}

interface ChosenFilesPorts {
  targets: CoreTargets;
  dialogs: Pick<Dialogs, "openFiles">;
  /** Throws for what may not leave this machine. */
  readFolder(path: string): Promise<FolderContent>;
}

export function createChosenFiles({ targets, dialogs, readFolder }: ChosenFilesPorts) {
  /** The person may take their time to choose, and workspaces have the same names on many Cores. */
  async function askWith<Chosen, Answer>(
    window: DesktopWindow,
    choose: () => Promise<Chosen | undefined>,
    ask: (ask: AskForWindow, chosen: Chosen) => Promise<Answer>,
  ): Promise<Answer | null> {
    const isCurrent = markSelection(targets, window.id);
    const chosen = await choose();
    if (chosen === undefined) return null;
    if (!isCurrent()) throw new Error("Core 已切换，请重新操作");
    return ask(askingFor(targets, window.id), chosen);
  }

  async function chooseFolder(
    window: DesktopWindow,
    title: string,
    given?: string,
  ): Promise<FolderContent | undefined> {
    const path = given ?? (await dialogs.openFiles({ window, title, directories: true }))[0];
    if (path === undefined) return undefined;
    const folder = await readFolder(path);
    if (folder.files.length === 0) throw new Error(`文件夹「${folder.name}」里没有可以上传的文件`);
    return folder;
  }

  const answers: DesktopAnswers = {
    "agent:import-skill-folder": ({ window }, workspaceSlug) =>
      askWith(
        window,
        async () => {
          const folder = await chooseFolder(window, "选择 Skill 文件夹");
          // A Skill works with all of its files or not at all. Keys are none of them.
          const missing = folder?.leftOut.find(({ reason }) => reason !== "generated" && reason !== "secret");
          if (missing) throw new Error(`「${missing.relativePath}」太大或无法读取，Skill 没有导入`);
          return folder;
        },
        (ask, { files }) => ask("agent:import-skill-folder", workspaceSlug, files),
      ),
  };

  return {
    answers,
    /** A folder of this machine as a copy on the Core. Who works there reads nothing here. */
    uploadFolder: ({ to, path }: FolderUploadRequest, window: DesktopWindow): Promise<UploadedFolder | null> =>
      askWith(
        window,
        () => chooseFolder(window, "选择要上传的文件夹", path),
        async (ask, { name, files, leftOut }) => {
          const [saved] = await ("sessionId" in to
            ? ask("agent:save-files-to-session", { ...to, files })
            : ask("agent:save-files-to-workspace", { ...to, files }));
          if (!saved) throw new Error(`文件夹「${name}」没有保存`);
          const { filename, targetPath } = saved;
          const [ownName] = filename.split(/[\\/]/);
          return { path: targetPath.slice(0, -filename.length) + ownName, leftOut };
        },
      ),
  };
}
