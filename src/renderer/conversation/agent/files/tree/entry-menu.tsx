/*
 * Offers what can be done with one entry of the panel's trees, or with the whole selection that
 * the entry belongs to. Adding to the composer, moving, trashing and deleting work on that list of
 * paths, while renaming, detaching and the shared file items keep to the one path. The two
 * callbacks decide the lower half: with onDetach there is only the detach item, and with onDelete
 * alone there are the items that change files.
 */
import type { DirectoryEntry } from "@riziro/shared/messages";
import { useAtomValue, useStore } from "jotai";
import { FolderInput, MessageSquarePlus, Pencil, Trash2, Unlink, X } from "lucide-react";
import { FileMenuItems } from "../../../../attachments";
import { aloud } from "../../../../lib/aloud";
import { chooseFolder, type FilePreviewRequest } from "../../../../state";
import { addToComposer } from "../../../../state/agents";
import { MenuDivider, MenuItem } from "../../../../ui/menu";
import { panelStateOf } from "../panel-state";
import { parentOf } from "../../../../lib/paths";
import { usePlaces } from "../session-places";
import { mentionOf, moveFiles, trashFiles } from "./file-actions";

interface EntryMenuProps {
  entry: Pick<DirectoryEntry, "path" | "isDirectory">;
  /** How a click shows it, when not as itself. */
  preview?: Partial<FilePreviewRequest> | undefined;
  /** For what was attached as a whole. It is the person's, and is never changed from here. */
  onDetach?: ((path: string) => Promise<unknown>) | undefined;
  onDelete?(paths: readonly string[]): void;
}

/** For one of several selected rows it acts on all of them. */
export function EntryMenu({ entry: { path, isDirectory }, preview = {}, onDetach, onDelete }: EntryMenuProps) {
  const store = useStore();
  const places = usePlaces();
  const { sessionId, access } = places;
  const state = panelStateOf(sessionId);
  const selected = useAtomValue(state.selected);
  // A row outside the selection stands for itself: with a and b selected, the menu of c acts on c
  // alone, and that of b on both. Without onDelete the selection is not considered.
  const paths = onDelete && selected.includes(path) ? selected : [path];
  const count = paths.length > 1 ? `（${paths.length} 项）` : "";

  async function moveElsewhere(): Promise<void> {
    const folder = await chooseFolder(store, { title: "移动到哪个文件夹", startIn: parentOf(path) });
    if (folder) await moveFiles(store, paths, folder, access);
  }

  // The paths were fixed when the menu was drawn, so emptying the selection first takes nothing
  // from them. In the file tree onDelete only opens a question, so the selection is gone even when
  // the person then cancels.
  function remove(how: (paths: readonly string[]) => unknown): void {
    store.set(state.selected, []);
    how(paths);
  }

  return (
    <>
      <MenuItem
        icon={<MessageSquarePlus />}
        onSelect={() => addToComposer(store, sessionId, ...paths.map((each) => ({ mention: mentionOf(places, each) })))}
      >
        添加到聊天{count}
      </MenuItem>
      <FileMenuItems path={path} sessionId={sessionId} access={access} isDirectory={isDirectory} preview={preview} />
      {(onDetach || onDelete) && <MenuDivider />}
      {onDetach && (
        <MenuItem icon={<Unlink />} onSelect={() => void aloud("移除附加失败", onDetach(path))}>
          移除附加
        </MenuItem>
      )}
      {!onDetach && onDelete && (
        <>
          <MenuItem icon={<Pencil />} disabled={paths.length > 1} onSelect={() => store.set(state.renamed, path)}>
            重命名
          </MenuItem>
          <MenuItem icon={<FolderInput />} onSelect={() => void aloud("无法移动", moveElsewhere())}>
            移动到…{count}
          </MenuItem>
          <MenuItem icon={<Trash2 />} onSelect={() => remove((chosen) => trashFiles(chosen, access))}>
            移到回收站{count}
          </MenuItem>
          <MenuItem icon={<X />} tone="danger" onSelect={() => remove(onDelete)}>
            永久删除{count}
          </MenuItem>
        </>
      )}
    </>
  );
}
