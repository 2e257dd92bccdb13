/** What rows do with files. Every failure is told in the host's words. */
import { hasCode } from "@riziro/shared/failures";
import type { FileAccess } from "@riziro/shared/messages";
import { MENTIONS_DRAG_TYPE, mentionToken, type Mention } from "@riziro/shared/quotes";
import { aloud } from "../../../../lib/aloud";
import { desktopAPI } from "../../../../lib/desktop-api";
import {
  afterMove,
  asFolder,
  joinPath,
  lastPartOf,
  legibleName,
  parentOf,
  pathBelow,
  type PathMove,
} from "../../../../lib/paths";
import { toast } from "../../../../lib/toast";
import type { Store } from "../../../../state";
import { moveMentions } from "../../../../state/agents";
import { movePreviews } from "../../../../state/previews/move-previews";
import { panelStateOf } from "../panel-state";
import { foldersOf, type SessionPlaces } from "../session-places";

/**
 * Row drags carry a JSON array of paths under this type, and useMoveTarget ignores drags without
 * it.
 */
export const PATHS_DRAG_TYPE = "application/x-riziro-paths";

/** What lies in a chosen folder goes with it. */
export const outermost = (paths: readonly string[]) =>
  paths.filter((path) => !paths.some((other) => pathBelow(other, path)));

/** What shows or names the file goes along. */
async function follow(store: Store, move: PathMove, { sessionId = "" }: FileAccess): Promise<void> {
  // Open folders are remembered by path, so without this a renamed folder would be drawn closed,
  // as would those within it.
  store.set(panelStateOf(sessionId).expanded, (paths) => new Set([...paths].map((path) => afterMove(move, path))));
  await movePreviews(store, move, sessionId);
  // The file has already moved by now, so a failure is only logged and moveFiles can go on with
  // its next path.
  await moveMentions(store, move).catch((error: unknown) => console.error("[文件引用] 更新失败:", error));
}

export async function renameFile(store: Store, path: string, name: string, access: FileAccess): Promise<boolean> {
  const isRenamed = await aloud("重命名失败", desktopAPI.renameAttachedFile(path, name, access));
  if (isRenamed) await follow(store, { from: path, to: joinPath(parentOf(path), name) }, access);
  return isRenamed;
}

export async function moveFiles(
  store: Store,
  paths: readonly string[],
  folder: string,
  access: FileAccess,
): Promise<void> {
  // With /a and /a/b chosen only /a is moved, as /a/b is no longer at its old path afterwards. The
  // paths go one after another, and one that fails does not hold up the rest.
  for (const path of outermost(paths)) {
    // The error is reworded before aloud sees it, so that the person reads the explanation.
    const moving = desktopAPI.moveAttachedFile(path, folder, access).catch(explainReach);
    if (await aloud(`无法移动“${legibleName(path)}”`, moving)) {
      await follow(store, { from: path, to: joinPath(folder, lastPartOf(path)) }, access);
    }
  }
}

/** The system's dialog offers every folder, so who has chosen one out of reach must learn which ones are within. */
function explainReach(error: unknown): never {
  if (!hasCode(error, "OUT_OF_REACH")) throw error;
  throw new Error("只能移到文件面板里列出的文件夹。要移到别处，请先附加那个文件夹。");
}

export async function trashFiles(paths: readonly string[], access: FileAccess): Promise<void> {
  const moved: string[] = [];
  for (const path of outermost(paths)) {
    if (await aloud(`“${legibleName(path)}”没有移到回收站`, desktopAPI.moveAttachedToTrash(path, access)))
      moved.push(path);
  }
  // Counts only what reached the trash: if one of three fails, this says 2, and the third was
  // reported by itself. When all fail there is no such message.
  if (moved[0]) toast.success(`已移到回收站：${moved.length > 1 ? `${moved.length} 项` : legibleName(moved[0])}`);
}

export function mentionOf(places: SessionPlaces, path: string): Mention {
  // Folders are known from the session's places or from the listings that FolderRows has read; the
  // path alone does not tell.
  const isFolder = foldersOf(places).includes(path) || panelStateOf(places.sessionId).folders.has(path);
  // With /p as cwd, /p/src/a.ts is mentioned as src/a.ts, while a path outside it stays whole.
  const shown = pathBelow(places.cwd, path) ?? path;
  return { kind: "file", id: isFolder ? asFolder(shown) : shown };
}

/** In the composer they become mentions. */
export function dragAsMentions(transfer: DataTransfer, places: SessionPlaces, paths: readonly string[]): void {
  transfer.setData(MENTIONS_DRAG_TYPE, paths.map((path) => mentionToken(mentionOf(places, path))).join(" "));
}
