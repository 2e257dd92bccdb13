/** A person chooses files on their desktop, also while a Core owns the data: it gets what was chosen with the request. */
import type { Dialogs, DesktopWindow } from "@riziro/desktop";
import type { DroppedFile, FolderUploadRequest, LeftOutFile, UploadedFolder } from "@riziro/shared/messages";
import { askingFor, type AskForWindow } from "../ask-core";
import type { DesktopAnswers } from "../answered-by-owner";
import { markSelection, type CoreTargets } from "../selection";

export interface FolderContent {
  name: string;
  /** The last word on it is there when all parts have been read. */
  leftOut: LeftOutFile[];
  /** In parts of so many bytes, or of one larger file. */
  read(partBytes: number): AsyncIterable<DroppedFile[]>;
}

/** As text they take a third more, and a request has room for 100 MiB. */
const MOST_BYTES = 64 * 2 ** 20;
/** Nobody waits long behind one of them. */
const PART_BYTES = 16 * 2 ** 20;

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
    const askFor = askingFor(targets, window.id);
    return ask((...asked) => {
      if (!isCurrent()) throw new Error("Core 已切换，请重新操作");
      return askFor(...asked);
    }, chosen);
  }

  async function chooseFolder(
    window: DesktopWindow,
    title: string,
    given?: string,
  ): Promise<FolderContent | undefined> {
    const path = given ?? (await dialogs.openFiles({ window, title, directories: true }))[0];
    if (path === undefined) return undefined;
    return readFolder(path);
  }
  const nothingIn = (name: string) => new Error(`文件夹「${name}」里没有可以上传的文件`);

  const answers: DesktopAnswers = {
    "agent:import-skill-folder": ({ window }, workspaceSlug) =>
      askWith(
        window,
        async () => {
          const folder = await chooseFolder(window, "选择 Skill 文件夹");
          if (!folder) return undefined;
          let files: DroppedFile[] | undefined;
          for await (const part of folder.read(MOST_BYTES)) {
            if (files) throw new Error(`文件夹「${folder.name}」太大，Skill 没有导入`);
            files = part;
          }
          // A Skill works with all of its files or not at all. Keys are none of them.
          const missing = folder.leftOut.find(({ reason }) => reason !== "generated" && reason !== "secret");
          if (missing) throw new Error(`「${missing.relativePath}」太大或无法读取，Skill 没有导入`);
          if (!files) throw nothingIn(folder.name);
          return files;
        },
        (ask, files) => ask("agent:import-skill-folder", workspaceSlug, files),
      ),
  };

  return {
    answers,
    /** A folder of this machine as a copy on the Core. Who works there reads nothing here. */
    uploadFolder: ({ to, path }: FolderUploadRequest, window: DesktopWindow): Promise<UploadedFolder | null> =>
      askWith(
        window,
        () => chooseFolder(window, "选择要上传的文件夹", path),
        async (ask, { name, read, leftOut }) => {
          let place: { path: string; into: string } | undefined;
          for await (const files of read(PART_BYTES)) {
            const drop = { files, ...(place && { into: place.into }) };
            const saving =
              "sessionId" in to
                ? ask("agent:save-files-to-session", { ...to, ...drop })
                : ask("agent:save-files-to-workspace", { ...to, ...drop });
            const [saved] = await saving.catch((error: Error) => {
              if (!place) throw error;
              throw new Error(`文件夹「${name}」只上传了一部分：${error.message}`, { cause: error });
            });
            if (!saved) throw new Error(`文件夹「${name}」没有保存`);
            const { filename, targetPath } = saved;
            const into = filename.split(/[\\/]/)[0]!;
            // A Core that does not know how to go on begins another folder each time.
            if (place && into !== place.into) throw new Error(`文件夹「${name}」太大，这个 Core 只收下了一部分`);
            place = { into, path: targetPath.slice(0, -filename.length) + into };
          }
          if (!place) throw nothingIn(name);
          return { path: place.path, leftOut };
        },
      ),
  };
}
