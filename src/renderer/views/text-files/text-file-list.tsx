/*
 * Draws the folder's tree and runs creating, renaming and deleting on it. Rows only report what
 * was asked; the state here decides which row shows a name field and what the deletion question is
 * about, and `files` carries the work out. A name field closes only once its end handler returns
 * true, so a refused name stays there to be corrected. Actions the folder does not implement are
 * passed on as undefined, and their buttons do not appear.
 */
import type { TextFileTree } from "@riziro/shared/messages";
import { FilePlus, FolderPlus } from "lucide-react";
import { useRef, useState, type ReactNode } from "react";
import { toast } from "../../lib/toast";
import { useAction } from "../../lib/use-action";
import { Confirmation } from "../../ui/confirmation";
import { FileTypeIcon } from "../../ui/file-type-icon";
import { IconButton } from "../../ui/icon-button";
import { StatusNotice } from "../../ui/status-notice";
import { NameField } from "../../ui/tree/name-field";
import { indentOf } from "../../ui/tree/row-look";
import { useFocusStays } from "../../ui/tree/use-focus-stays";
import { walkTree } from "../../ui/tree/walk-tree";
import type { EntryType, TextFileEntry } from "./text-folder";
import { TextFileRow } from "./text-file-row";
import type { TextFiles } from "./use-text-files";

/** Folders with more in them begin closed. */
const ENTRIES_OPEN_AT_FIRST = 20;

interface TextFileTreeProps {
  files: TextFiles;
  title: string;
  /** Stands in the place of the rows when there are none. */
  emptyHint: ReactNode;
}

/** The files and folders of a `TextFolder`, and what can be done with them. */
export function TextFileList({ files, title, emptyHint }: TextFileTreeProps) {
  const { folder, tree, failure } = files;
  const panel = useRef<HTMLElement>(null);
  // Holds only folders somebody has opened or closed, by path. One that is missing goes by its
  // number of children: with 20 it begins open, with 21 closed. A choice made once outlasts
  // changes in that number.
  const [toggled, setToggled] = useState<ReadonlyMap<string, boolean>>(new Map());
  // Where the field for a new name stands: the path of the parent folder, or "" for the top level.
  // Null when nothing is being created.
  const [created, setCreated] = useState<{ parent: string; type: EntryType } | null>(null);
  const [renamed, setRenamed] = useState<string | null>(null);
  // Closing the question keeps `entry`, so the title does not lose its path while the dialog goes
  // away.
  const [doomed, setDoomed] = useState<{ entry?: TextFileEntry; isOpen: boolean }>({ isOpen: false });
  const closeQuestion = () => setDoomed({ ...doomed, isOpen: false });
  // The entry is there because the question opens only together with one. An error passes through
  // to `useAction`.
  const removal = useAction("删除失败", async () => {
    try {
      await files.remove(doomed.entry!.relativePath);
    } finally {
      // In `finally`, so the question closes after a failure as well and does not stay open over
      // the tree.
      closeQuestion();
    }
  });
  useFocusStays(panel);

  // Copies the map, because React would take the same, changed one for no change.
  const setOpen = (path: string, isOpen: boolean) => setToggled(new Map(toggled).set(path, isOpen));
  function startCreating(parent: string, type: EntryType): void {
    // The name field is drawn among the children, which a closed folder does not render. The top
    // level has no row to open.
    if (parent) setOpen(parent, true);
    setCreated({ parent, type });
  }
  async function endCreating(name: string): Promise<boolean> {
    // An empty name skips the whole check and just closes the field. "a/b" is refused before the
    // host is asked, and a falsy answer from `files.create` keeps the field open too.
    if (name && !(isPlainName(name) && (await files.create(created!.parent, name, created!.type)))) return false;
    setCreated(null);
    return true;
  }
  async function endRenaming(entry: TextFileEntry, name: string): Promise<boolean> {
    // An unchanged name ends the renaming without a call. Otherwise the same order holds as for
    // creating: first the local check, then `files.rename`.
    if (name !== entry.name && !(isPlainName(name) && (await files.rename(entry, name)))) return false;
    setRenamed(null);
    return true;
  }

  // Calls itself for each open folder with that folder's path and one more step of depth, so
  // closed branches are not rendered at all. The field for a new entry comes before the rows of
  // its parent.
  function rowsOf(entries: TextFileTree, parent: string, depth: number): ReactNode {
    return (
      <>
        {created?.parent === parent && (
          <div style={indentOf(depth)} className="flex h-7 items-center gap-1.5 pr-1">
            <span className="-mr-1 size-3.5 shrink-0" />
            <FileTypeIcon name="" isDirectory={created.type === "directory"} />
            <NameField name="" placeholder={created.type === "directory" ? "目录名" : "文件名"} onEnd={endCreating} />
          </div>
        )}
        {entries.map((entry, place) => {
          // Files, and folders that come without children, both yield an empty list here.
          const children = entry.type === "directory" ? (entry.children ?? []) : [];
          // `??` and not `||`, because a stored false means that somebody closed the folder and
          // must win over the count.
          const isExpanded =
            entry.type === "directory" && (toggled.get(entry.relativePath) ?? children.length <= ENTRIES_OPEN_AT_FIRST);
          // Deleting is offered unless `canRemove` says false, so a folder that has `remove` but
          // no such check allows it for each entry. `isStop` falls to the first top-level row
          // alone.
          return (
            <div key={entry.relativePath} role="none">
              <TextFileRow
                entry={entry}
                depth={depth}
                isExpanded={isExpanded}
                isSelected={entry.relativePath === files.file?.path}
                isStop={depth === 0 && place === 0}
                isRenamed={renamed === entry.relativePath}
                onOpen={() => files.open(entry.relativePath)}
                onToggle={() => setOpen(entry.relativePath, !isExpanded)}
                canCreateFolders={!folder.onlyEnding}
                onCreate={folder.create && ((type) => startCreating(entry.relativePath, type))}
                onRename={folder.rename && (() => setRenamed(entry.relativePath))}
                onRenamed={(name) => endRenaming(entry, name)}
                onDelete={
                  folder.remove && folder.canRemove?.(entry) !== false
                    ? () => setDoomed({ entry, isOpen: true })
                    : undefined
                }
              />
              {isExpanded && rowsOf(children, entry.relativePath, depth + 1)}
            </div>
          );
        })}
      </>
    );
  }

  const { entry } = doomed;
  return (
    <section ref={panel} aria-label={title}>
      <header className="flex min-h-7 items-center gap-0.5 pr-0.5 pl-2">
        <h3 className="min-w-0 flex-1 text-caption wrap-anywhere text-muted-foreground">{title}</h3>
        {folder.create && (
          <>
            <IconButton size="small" label="新建文件" icon={<FilePlus />} onClick={() => startCreating("", "file")} />
            {!folder.onlyEnding && (
              <IconButton
                size="small"
                label="新建目录"
                icon={<FolderPlus />}
                onClick={() => startCreating("", "directory")}
              />
            )}
          </>
        )}
      </header>
      {failure && <StatusNotice message={failure} onRetry={files.reload} />}
      {tree && (
        <div role="tree" aria-label={title} onKeyDown={walkTree}>
          {rowsOf(tree, "", 0)}
        </div>
      )}
      {tree?.length === 0 && !created && <p className="px-2 py-1 text-caption text-muted-foreground">{emptyHint}</p>}
      <Confirmation
        isOpen={doomed.isOpen}
        title={`确认删除${entry?.type === "directory" ? "目录及其内容" : "文件"} "${entry?.relativePath}"？`}
        description="此操作不可撤销。"
        confirmLabel="删除"
        tone="danger"
        isBusy={removal.isBusy}
        onConfirm={removal.run}
        onCancel={closeQuestion}
      />
    </section>
  );
}

/**
 * Tells the person itself, so callers only pass the refusal on. It looks for the two slashes and
 * nothing else: "" and ".." pass.
 */
function isPlainName(name: string): boolean {
  const isPlain = !/[\\/]/.test(name);
  if (!isPlain) toast.error("名称不能包含 / 或 \\");
  return isPlain;
}
