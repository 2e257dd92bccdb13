/*
 * Draws one row of a file tree and turns clicks, keys, drags and drops into changes of the
 * session's panel state or into file actions. Selection, expansion, renaming and revealing live in
 * the atoms of panelStateOf, which the other rows and the menu share. Clicks, Enter and Space meet
 * in activate, which selects the row and then toggles a folder or previews a file. A rename begins
 * when the path is put into state.renamed, which swaps the name for a field, and ends in rename.
 */
import { sizeText } from "@riziro/shared";
import type { DirectoryEntry } from "@riziro/shared/messages";
import { useAtom, useAtomValue, useStore } from "jotai";
import { Ellipsis } from "lucide-react";
import { useEffect, useRef, useState, type DragEvent, type KeyboardEvent, type MouseEvent } from "react";
import { legiblePath } from "../../../../lib/display-path";
import { notePlace } from "../../../../lib/hands";
import { useOpenFilePreview } from "../../../../state";
import { useShortcut } from "../../../../state/keys";
import { useHasDraft } from "../../../../state/previews/text-drafts";
import { IconButton } from "../../../../ui/icon-button";
import { ContextMenu, Menu } from "../../../../ui/menu";
import { NameField } from "../../../../ui/tree/name-field";
import { rowButton, rowNote } from "../../../../ui/tree/row-look";
import { TreeRow } from "../../../../ui/tree/tree-row";
import { UnsavedMark } from "../../../../ui/unsaved-mark";
import { panelStateOf } from "../panel-state";
import { joinPath, parentOf, pathBelow } from "../../../../lib/paths";
import { usePlaces } from "../session-places";
import { EntryMenu } from "./entry-menu";
import { dragAsMentions, PATHS_DRAG_TYPE, renameFile, trashFiles } from "./file-actions";
import { useMoveTarget } from "./use-move-target";

export interface EntryRowProps {
  entry: DirectoryEntry;
  depth: number;
  /** Tab leads to one row of a tree, and the arrows to the others. */
  isStop: boolean;
  isExpanded: boolean;
  onDetach?: ((path: string) => Promise<unknown>) | undefined;
  onDelete(paths: readonly string[]): void;
}

export function EntryRow({ entry, depth, isStop, isExpanded, onDetach, onDelete }: EntryRowProps) {
  const { name, path, isDirectory, size } = entry;
  const store = useStore();
  const places = usePlaces();
  const { sessionId, access } = places;
  const state = panelStateOf(sessionId);
  const row = useRef<HTMLDivElement>(null);
  const [selected, setSelected] = useAtom(state.selected);
  const isSelected = selected.includes(path);
  const isRenamed = useAtomValue(state.renamed) === path;
  const isRevealed = useAtomValue(state.revealed) === path;
  // An open folder drops the mark, as its rows are then drawn with marks of their own.
  const isUnsaved = useHasDraft({ filePath: path, sessionId }, isDirectory) && !isExpanded;
  const openPreview = useOpenFilePreview();
  // A file stands for the folder it lies in: a drop on /a/b.txt moves into /a.
  const target = useMoveTarget(isDirectory ? path : parentOf(path));

  // On a file these keys mean the file, and never the session.
  const [hasFocus, setHasFocus] = useState(false);
  const whileFocused = { exclusive: true, isActive: hasFocus };
  // With onDetach the row is an attached root, for which both keys do nothing.
  useShortcut("rename-item", () => onDetach || store.set(state.renamed, path), whileFocused);
  useShortcut("delete-item", () => onDetach || void trashFiles(isSelected ? selected : [path], access), whileFocused);

  // Clearing the atom at the end makes this happen once, so later renders do not scroll back.
  // Focus moves only when nothing else on the page holds it, so nobody is interrupted while
  // typing.
  useEffect(() => {
    if (!isRevealed) return;
    row.current?.scrollIntoView({ block: "nearest" });
    if (document.activeElement === document.body) row.current?.focus();
    store.set(state.revealed, null);
  }, [isRevealed, store, state]);

  function toggle(): void {
    // Rows below a closing folder leave the selection, or later actions would reach files that are
    // no longer drawn.
    if (isExpanded) setSelected((before) => before.filter((one) => !pathBelow(path, one)));
    // The atom needs a new Set, since one changed in place would not make its readers render.
    store.set(
      state.expanded,
      (before) => new Set(isExpanded ? [...before].filter((one) => one !== path) : [...before, path]),
    );
  }

  function activate(event: MouseEvent | KeyboardEvent): void {
    // Events in the row's menus come by here too.
    if (!row.current?.contains(event.target as Node) || (event.target as Element).closest("button")) return;
    if (event.ctrlKey || event.metaKey) {
      return setSelected(isSelected ? selected.filter((one) => one !== path) : [...selected, path]);
    }
    // For files, detail counts the clicks in a row: 1 opens the preview, 2 is passed over, and a
    // key press, which has 0, opens it too.
    setSelected([path]);
    // People double-click files by habit.
    if (isDirectory) toggle();
    else if (event.detail <= 1) openPreview(sessionId, { filePath: path }, notePlace());
  }

  function onKeyDown(event: KeyboardEvent): void {
    // Keys pressed on something inside the row, such as its menu button, are left to that.
    if (event.target !== row.current) return;
    if (event.key === "Enter" || event.key === " ") activate(event);
    else if (isDirectory && event.key === (isExpanded ? "ArrowLeft" : "ArrowRight")) toggle();
    else return;
    // Only keys that were handled stop here; the others go on to walkTree on the surrounding tree.
    // Space would also scroll the list otherwise.
    event.preventDefault();
    event.stopPropagation();
  }

  function onDragStart({ dataTransfer }: DragEvent): void {
    const paths = isSelected ? selected : [path];
    dragAsMentions(dataTransfer, places, paths);
    // A drag that starts on an attached root carries mentions only, so useMoveTarget does not take
    // it and the root stays where it is.
    if (!onDetach) dataTransfer.setData(PATHS_DRAG_TYPE, JSON.stringify(paths));
  }

  async function rename(newName: string, isByKey: boolean): Promise<void> {
    store.set(state.renamed, null);
    // After Enter or Escape the focus would be lost with the field. Whoever left it by a click
    // keeps the focus where they went.
    if (isByKey) row.current?.focus();
    // An unchanged name never reaches the host. After a rename from /a/x.txt to y.txt the
    // selection is /a/y.txt, as the old path no longer names a row.
    if (newName === name || !(await renameFile(store, path, newName, access))) return;
    setSelected([joinPath(parentOf(path), newName)]);
  }

  const menu = <EntryMenu entry={entry} onDetach={onDetach} onDelete={onDelete} />;
  return (
    <ContextMenu
      trigger={
        <TreeRow
          ref={row}
          name={name}
          aria-description={isUnsaved ? "有未保存的修改" : undefined}
          depth={depth}
          isDirectory={isDirectory}
          isExpanded={isExpanded}
          isSelected={isSelected}
          isStop={isStop}
          isTarget={target.isOver && isDirectory}
          title={legiblePath(path)}
          draggable={!isRenamed}
          onDragStart={onDragStart}
          onClick={activate}
          onContextMenu={() => isSelected || setSelected([path])}
          onKeyDown={onKeyDown}
          onFocus={(event) => setHasFocus(event.target === row.current)}
          onBlur={() => setHasFocus(false)}
          {...target.handlers}
        >
          {isRenamed ? (
            <NameField name={name} onEnd={(...ending) => void rename(...ending)} />
          ) : (
            <>
              <span className="min-w-0 flex-1 one-line">{legiblePath(name)}</span>
              {isUnsaved && <UnsavedMark />}
              {size !== undefined && (
                <span className={`pr-1.5 text-caption text-muted-foreground tabular-nums ${rowNote}`}>
                  {sizeText(size)}
                </span>
              )}
              <span className={rowButton}>
                <Menu align="end" trigger={<IconButton size="small" label="更多操作" icon={<Ellipsis />} />}>
                  {menu}
                </Menu>
              </span>
            </>
          )}
        </TreeRow>
      }
    >
      {menu}
    </ContextMenu>
  );
}
