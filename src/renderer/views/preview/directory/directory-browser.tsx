/*
 * Lists a folder and lets the user walk up and down from it, while files open in a preview. The
 * visited path is kept together with the `access` it was reached under, and from both comes
 * `current`. That drives the loading, and an answer is drawn only if it belongs to `current`. Rows
 * report a click to `choose`, which either visits the folder or opens the file.
 */
import { sizeText } from "@riziro/shared";
import type { DirectoryEntry, FileAccess } from "@riziro/shared/messages";
import { ChevronUp } from "lucide-react";
import { useCallback, useState } from "react";
import { legiblePath } from "../../../lib/display-path";
import { desktopAPI } from "../../../lib/desktop-api";
import { notePlace } from "../../../lib/hands";
import { legibleName, parentOf } from "../../../lib/paths";
import { useHostData } from "../../../lib/use-host-data";
import { useOpenFilePreview } from "../../../state";
import { useHasDraft } from "../../../state/previews/text-drafts";
import { Button } from "../../../ui/button";
import { EmptyState } from "../../../ui/empty-state";
import { FileTypeIcon } from "../../../ui/file-type-icon";
import { ScrollRegion } from "../../../ui/scroll-region";
import { StatusNotice } from "../../../ui/status-notice";
import { UnsavedMark } from "../../../ui/unsaved-mark";

interface DirectoryBrowserProps {
  /** Where it begins. */
  directory: string;
  /**
   * Compared by identity: a new object, even with equal content, leads back to `directory`.
   */
  access: FileAccess;
}

/** A folder in the place of a file: a way up and down, and to its files. */
export function DirectoryBrowser({ directory, access }: DirectoryBrowserProps) {
  const [visited, setVisited] = useState({ path: directory, access });
  // Another `access` comes with each click on a link to the folder: who follows it wants to see that one.
  const current = visited.access === access ? visited.path : directory;
  // Keeps the present `access` with the path, for a path without it would not count as visited.
  const visit = (path: string) => setVisited({ path, access });
  const open = useOpenFilePreview();
  // The answer carries the folder it was asked for, which lets a late or former one be told apart.
  // The callback changes only with the folder or the access.
  const load = useCallback(
    async () => ({ directory: current, entries: await desktopAPI.listDirectory(current, access) }),
    [current, access],
  );
  const { value, failure, isLoading: isReading } = useHostData("目录", load);
  // While the next folder loads, `value` may still be that of the last one. Its entries must not
  // appear under the new heading.
  const entries = value?.directory === current ? value.entries : undefined;
  // An answer for another folder leaves both `entries` and `failure` unset, and that counts as
  // loading too. An empty folder does not, since an empty array is truthy.
  const isLoading = isReading || !(entries ?? failure);
  // Where this is empty there is no way up, and the button is disabled.
  const parent = parentOf(current);
  const { sessionId = "", candidateBasePaths } = access;

  // With no base paths this is undefined or 0. Spreading either adds nothing, so `basePaths` is
  // then absent instead of empty.
  const around = candidateBasePaths?.length && { basePaths: candidateBasePaths };

  // Visiting only sets state here; a file is opened under the session of `access`, or under "" if
  // it has none.
  function choose({ path, isDirectory }: DirectoryEntry): void {
    if (isDirectory) visit(path);
    else open(sessionId, { filePath: path, ...around }, notePlace());
  }
  return (
    <div className="flex h-full flex-col">
      <header className="flex h-10 shrink-0 items-center gap-2 border-b border-border px-3 text-control">
        <Button size="small" icon={<ChevronUp />} disabled={!parent} onClick={() => visit(parent)}>
          上级目录
        </Button>
        <FileTypeIcon name="" isDirectory />
        <span title={current} className="min-w-0 flex-1 truncate">
          {legibleName(current)}
        </span>
        <span className="text-caption text-muted-foreground tabular-nums">
          {isLoading ? "读取中" : `${entries?.length ?? 0} 项`}
        </span>
      </header>
      <ScrollRegion className="min-h-0 flex-1 p-2">
        {isLoading ? (
          <StatusNotice isLoading message="加载中..." />
        ) : failure ? (
          <EmptyState
            title={failure}
            description={<span className="wrap-anywhere">{current}</span>}
            action={
              current !== directory && <Button onClick={() => visit(directory)}>回到“{legibleName(directory)}”</Button>
            }
          />
        ) : entries?.length === 0 ? (
          <EmptyState title="空目录" />
        ) : (
          entries?.map((entry) => (
            <EntryRow key={entry.path} entry={entry} sessionId={sessionId} onChoose={() => choose(entry)} />
          ))
        )}
      </ScrollRegion>
      {!isLoading && !failure && (
        <p className="shrink-0 border-t border-border px-4 py-2 text-caption text-muted-foreground">
          点击文件打开预览，点击文件夹进入下一级
        </p>
      )}
    </div>
  );
}

interface EntryRowProps {
  entry: DirectoryEntry;
  sessionId: string;
  onChoose(): void;
}

/**
 * A component of its own because each row calls a hook, which a loop over a changing number of
 * entries must not do.
 */
function EntryRow({ entry: { name, path, isDirectory, size }, sessionId, onChoose }: EntryRowProps) {
  const isUnsaved = useHasDraft({ filePath: path, sessionId }, isDirectory);
  // The size is compared with undefined, so a file of 0 bytes still shows its size.
  return (
    <button
      type="button"
      onClick={onChoose}
      className="flex h-8 w-full items-center gap-2 rounded-md px-2 text-left text-control transition-colors hover:bg-hover"
    >
      <FileTypeIcon name={name} isDirectory={isDirectory} />
      <span className="min-w-0 flex-1 truncate">{legiblePath(name)}</span>
      {isUnsaved && <UnsavedMark />}
      <span className="text-caption text-muted-foreground tabular-nums">
        {size !== undefined && sizeText(size, "short")}
      </span>
    </button>
  );
}
