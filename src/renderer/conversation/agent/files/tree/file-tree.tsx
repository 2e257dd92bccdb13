/** Folders are read when they are opened, and again whenever files have changed. */
import type { DirectoryEntry } from "@riziro/shared/messages";
import { useAtomValue } from "jotai";
import { useCallback, useState, type ComponentProps, type ReactNode } from "react";
import { desktopAPI } from "../../../../lib/desktop-api";
import { useAction } from "../../../../lib/use-action";
import { Button } from "../../../../ui/button";
import { Confirmation } from "../../../../ui/confirmation";
import { indentOf } from "../../../../ui/tree/row-look";
import { walkTree } from "../../../../ui/tree/walk-tree";
import { panelStateOf } from "../panel-state";
import { legibleName, pathBelow } from "../../../../lib/paths";
import { useFileData, usePlaces } from "../session-places";
import { EntryRow, type EntryRowProps } from "./entry-row";
import { outermost } from "./file-actions";
import { useMoveTarget } from "./use-move-target";

/**
 * Both the first limit and the step of the button, so that a huge folder is not drawn all at once.
 */
const ROWS_AT_ONCE = 200;
/**
 * FolderRows compares the host's message with this word for word. Were the two to differ, a
 * session without a folder yet would show a failure in place of the empty hint.
 */
const GONE = "文件或文件夹已不存在";
type OnDelete = EntryRowProps["onDelete"];

/**
 * A drop that no row takes goes to the root folder. A row that takes one stops the event, so the
 * files are not moved twice.
 */
export function FolderTree({ label, path, emptyHint }: { label: string; path: string; emptyHint: string }) {
  const { handlers } = useMoveTarget(path);
  return (
    <Tree aria-label={label} {...handlers}>
      {(onDelete) => <FolderRows path={path} depth={0} emptyHint={emptyHint} onDelete={onDelete} />}
    </Tree>
  );
}

interface AttachedTreeProps {
  label: string;
  paths: readonly string[];
  isDirectory: boolean;
  onDetach(path: string): Promise<unknown>;
}

export function AttachedTree({ label, paths, isDirectory, onDetach }: AttachedTreeProps) {
  return (
    <Tree aria-label={label}>
      {(onDelete) =>
        paths.map((path, place) => (
          <Branch
            key={path}
            entry={{ name: legibleName(path), path, isDirectory }}
            depth={0}
            isStop={place === 0}
            onDetach={onDetach}
            onDelete={onDelete}
          />
        ))
      }
    </Tree>
  );
}

function Tree({
  children,
  ...tree
}: Omit<ComponentProps<"div">, "children"> & { children(onDelete: OnDelete): ReactNode }) {
  const { access } = usePlaces();
  // One question serves all rows of the tree: a row's onDelete only fills this in, and files are
  // deleted after the confirmation. Closing keeps the paths, so the title still has its names if
  // it is drawn while the dialog goes away.
  const [asked, setAsked] = useState({ paths: [] as string[], isOpen: false });
  const close = () => setAsked({ ...asked, isOpen: false });
  const removal = useAction("删除失败", async () => {
    try {
      // The first failure ends the loop and leaves the later paths untouched; those before it are
      // already deleted. The dialog closes either way.
      for (const path of asked.paths) await desktopAPI.deleteAttachedFile(path, access);
    } finally {
      close();
    }
  });
  return (
    <>
      <div role="tree" aria-multiselectable onKeyDown={walkTree} {...tree}>
        {children((paths) => setAsked({ paths: outermost(paths), isOpen: true }))}
      </div>
      <Confirmation
        isOpen={asked.isOpen}
        title={`永久删除${asked.paths.map((path) => `“${legibleName(path)}”`).join("、")}？`}
        description="不经过回收站，删除后无法恢复。文件夹会连同其中的全部内容一起删除。"
        confirmLabel="永久删除"
        tone="danger"
        isBusy={removal.isBusy}
        onConfirm={removal.run}
        onCancel={close}
      />
    </>
  );
}

/**
 * Branch and FolderRows draw each other in turn, one depth further each time, and this ends at
 * folders that are not expanded.
 */
function Branch(props: Omit<EntryRowProps, "isExpanded">) {
  // onDetach is not handed down: only the attached root can be detached, while what lies in it
  // gets the usual rename, move and delete.
  const { entry, depth, onDelete } = props;
  // A path can stay in the set after a file has taken the folder's place, hence the second check.
  const isExpanded = useAtomValue(panelStateOf(usePlaces().sessionId).expanded).has(entry.path) && entry.isDirectory;
  return (
    <>
      <EntryRow {...props} isExpanded={isExpanded} />
      {isExpanded && <FolderRows path={entry.path} depth={depth + 1} emptyHint="目录为空" onDelete={onDelete} />}
    </>
  );
}

interface FolderRowsProps {
  path: string;
  depth: number;
  emptyHint: string;
  onDelete: OnDelete;
}

function FolderRows({ path, depth, emptyHint, onDelete }: FolderRowsProps) {
  const { sessionId, access, ownFolder, version } = usePlaces();
  const { folders } = panelStateOf(sessionId);
  const isOwnFolder = path === ownFolder;
  const load = useCallback(async (): Promise<DirectoryEntry[]> => {
    try {
      const entries = await desktopAPI.listDirectory(path, access);
      // Keeps the set that mentionOf asks. Removing matters too, for a path that was a folder at
      // an earlier reading and is a file now.
      for (const entry of entries) folders[entry.isDirectory ? "add" : "delete"](entry.path);
      return isOwnFolder ? entries.filter(({ name }) => name !== ".claude") : entries;
    } catch (error) {
      // A session gets its folder with its first turn.
      if (isOwnFolder && (error as Error).message === GONE) return [];
      // Any other failure is shown in place of the rows.
      throw error;
    }
  }, [path, access, isOwnFolder, folders]);
  const { value: entries, failure } = useFileData(load, version);
  // Only the first selected path counts here, however many are selected.
  const [chosen] = useAtomValue(panelStateOf(sessionId).selected);
  const [wanted, setWanted] = useState(ROWS_AT_ONCE);

  // A failure comes before everything else, even when entries from an earlier reading are at hand.
  if (failure || entries?.length === 0) {
    return (
      <p
        style={indentOf(depth)}
        className={`ml-1 py-1 text-caption ${failure ? "text-danger" : "text-muted-foreground/80"}`}
      >
        {failure ?? emptyHint}
      </p>
    );
  }
  if (!entries) return null;
  const leadsToChosen = (entry: DirectoryEntry) => chosen && (entry.path === chosen || pathBelow(entry.path, chosen));
  // The chosen entry, or the folder that leads to it, is drawn even beyond the limit. With 500
  // entries and the chosen one at place 350, 201 rows are drawn and the button tells of 299 more.
  const shown = entries.filter((entry, place) => place < wanted || leadsToChosen(entry));
  return (
    <>
      {shown.map((entry, place) => (
        <Branch key={entry.path} entry={entry} depth={depth} isStop={depth === 0 && place === 0} onDelete={onDelete} />
      ))}
      {shown.length < entries.length && (
        <div style={indentOf(depth + 1)} className="text-muted-foreground">
          <Button size="small" kind="quiet" onClick={() => setWanted(wanted + ROWS_AT_ONCE)}>
            显示更多（还有 {entries.length - shown.length} 项）
          </Button>
        </div>
      )}
    </>
  );
}
