/*
 * Shows one file or folder as a tree row and turns clicks, keys and buttons into the callbacks of
 * its props. It keeps no state but whether the row itself has focus, which switches the rename and
 * delete shortcuts on and off. While it is being renamed, a name field takes the place of name,
 * size and buttons.
 */
import { sizeText } from "@riziro/shared";
import { FilePlus, FolderPlus, Pencil, Trash2 } from "lucide-react";
import { useRef, useState, type KeyboardEvent } from "react";
import { legiblePath } from "../../lib/display-path";
import { useShortcut } from "../../state/keys";
import { IconButton } from "../../ui/icon-button";
import { NameField } from "../../ui/tree/name-field";
import { rowButton, rowNote } from "../../ui/tree/row-look";
import { TreeRow } from "../../ui/tree/tree-row";
import type { EntryType, TextFileEntry } from "./text-folder";

interface TextFileRowProps {
  entry: TextFileEntry;
  depth: number;
  isExpanded: boolean;
  isSelected: boolean;
  isStop: boolean;
  isRenamed: boolean;
  onOpen(): void;
  onToggle(): void;
  canCreateFolders: boolean;
  /**
   * Undefined leaves the button out; the same holds for `onRename` and `onDelete`.
   */
  onCreate: ((type: EntryType) => void) | undefined;
  onRename: (() => void) | undefined;
  /** False when the name was refused. */
  onRenamed(name: string): Promise<boolean>;
  onDelete: (() => void) | undefined;
}

export function TextFileRow(props: TextFileRowProps) {
  // The buttons sit inside the clickable row, so their wrapper stops each click; otherwise
  // deleting a file would open it as well.
  const { entry, depth, isExpanded, isSelected, isStop, isRenamed, onCreate, onRename, onDelete } = props;
  const isDirectory = entry.type === "directory";
  const row = useRef<HTMLDivElement>(null);
  // A click and the Enter and Space keys share this. Clicks are ignored during renaming, so
  // placing the cursor in the name field does not open or close anything.
  const activate = isDirectory ? props.onToggle : props.onOpen;

  // On a file these keys mean the file, and never the session.
  const [hasFocus, setHasFocus] = useState(false);
  // True only while the row itself is focused. Focus events from its buttons and name field reach
  // it too, and for those the comparison of target and row gives false.
  const whileFocused = { exclusive: true, isActive: hasFocus };
  // Stays registered when the entry cannot be renamed; the key then does nothing. Hooks cannot be
  // called conditionally.
  useShortcut("rename-item", () => onRename?.(), whileFocused);
  useShortcut("delete-item", () => onDelete?.(), whileFocused);

  // Right opens a closed folder and Left closes an open one. Right on an open folder, like each
  // key not named here, returns untouched and reaches the handler of the tree around it.
  function onKeyDown(event: KeyboardEvent): void {
    // Keys also bubble up from the name field and the buttons. Without this, a space typed into a
    // name would toggle the folder.
    if (event.target !== row.current) return;
    if (event.key === "Enter" || event.key === " ") activate();
    else if (event.key === "Delete") onDelete?.();
    else if (isDirectory && event.key === (isExpanded ? "ArrowLeft" : "ArrowRight")) props.onToggle();
    else return;
    // Reached only by keys that were handled: Space must not scroll the page, and the tree must
    // not act on the same key again.
    event.preventDefault();
    event.stopPropagation();
  }
  // Passes the answer on, so the name field learns whether it was refused.
  async function endRenaming(name: string, isByKey: boolean): Promise<boolean> {
    const hasEnded = await props.onRenamed(name);
    // The field that had the focus disappears, so after a key the row takes it back. Ended in
    // another way, the focus is left where the person put it.
    if (hasEnded && isByKey) row.current?.focus();
    return hasEnded;
  }

  return (
    <TreeRow
      ref={row}
      name={entry.name}
      depth={depth}
      isDirectory={isDirectory}
      isExpanded={isExpanded}
      isSelected={isSelected}
      isStop={isStop}
      title={legiblePath(entry.relativePath)}
      onClick={() => !isRenamed && activate()}
      onKeyDown={onKeyDown}
      onFocus={(event) => setHasFocus(event.target === row.current)}
      onBlur={() => setHasFocus(false)}
    >
      {isRenamed ? (
        <NameField name={entry.name} onEnd={endRenaming} />
      ) : (
        <>
          <span className="min-w-0 flex-1 one-line">{legiblePath(entry.name)}</span>
          {entry.type === "file" && (
            <span
              className={`pr-1.5 text-caption text-muted-foreground tabular-nums ${onRename || onDelete ? rowNote : ""}`}
            >
              {sizeText(entry.size, "exact")}
            </span>
          )}
          <span className={rowButton} onClick={(event) => event.stopPropagation()}>
            {isDirectory && onCreate && (
              <>
                <IconButton size="small" label="在此新建文件" icon={<FilePlus />} onClick={() => onCreate("file")} />
                {props.canCreateFolders && (
                  <IconButton
                    size="small"
                    label="在此新建目录"
                    icon={<FolderPlus />}
                    onClick={() => onCreate("directory")}
                  />
                )}
              </>
            )}
            {onRename && <IconButton size="small" label="重命名" icon={<Pencil />} onClick={onRename} />}
            {onDelete && <IconButton size="small" tone="danger" label="删除" icon={<Trash2 />} onClick={onDelete} />}
          </span>
        </>
      )}
    </TreeRow>
  );
}
