/*
 * Lists the changed files of one or more repositories as rows in sections, a section for each
 * repository and, where ownership is known, for each side of it. Files are first put in order,
 * then grouped, then cut to the number wanted, and each row opens a preview when clicked. The
 * panel state of the session holds which change is open and which counts were last seen, and
 * comparing those with the present counts marks a row as unseen.
 */
import type { GitChangedFile, GitChanges } from "@riziro/shared/messages";
import { useAtom } from "jotai";
import { useEffect, useState } from "react";
import { notePlace } from "../../../../lib/hands";
import { useOpenFilePreview } from "../../../../state";
import { Badge } from "../../../../ui/badge";
import { Button } from "../../../../ui/button";
import { panelStateOf } from "../panel-state";
import { joinPath, legibleName, parentOf } from "../../../../lib/paths";
import { Section } from "../section";
import { usePlaces } from "../session-places";
import { ChangeNote, ChangeRow } from "./change-row";
import { RevertButton } from "./revert-button";

interface RepositoryChangesProps {
  changes: GitChanges;
  dirPath: string;
  /** A worktree is compared with its base. What of that is committed is not reverted here. */
  baseRef: string | undefined;
  /** What the session's agent has changed: others work in the same folder. Undefined where nobody asks whose it is. */
  ownPaths: ReadonlySet<string> | undefined;
  onReverted(): void;
}

/**
 * Rows are added in steps of this size: of 450 files 200 are shown at first, then 400, then all.
 */
const ROWS_AT_ONCE = 200;
export const fullPathOf = ({ gitRoot, filePath }: { gitRoot: string; filePath: string }) => joinPath(gitRoot, filePath);
/**
 * A fingerprint such as "modified 3 1". A row counts as unseen when this differs from the stored
 * one, so a change of status alone is enough.
 */
const countsOf = ({ status, additions, deletions }: GitChangedFile) => `${status} ${additions} ${deletions}`;

/**
 * Puts at most one remark before the parent folder: deletion wins over a rename, and a rename wins
 * over being a submodule.
 */
function noteOf({ filePath, status, renamedFrom, isSubmodule }: GitChangedFile): string {
  const former = renamedFrom ? `(原名 ${legibleName(renamedFrom)}) ` : isSubmodule ? "(子模块) " : "";
  const what = status === "deleted" ? "(已删除) " : former;
  return what + parentOf(filePath);
}

export function RepositoryChanges({ changes, dirPath, baseRef, ownPaths, onReverted }: RepositoryChangesProps) {
  const { sessionId } = usePlaces();
  const openPreview = useOpenFilePreview();
  const { seenCounts, openedChange } = panelStateOf(sessionId);
  const [seen, setSeen] = useAtom(seenCounts);
  const [selected, setSelected] = useAtom(openedChange);
  const [wanted, setWanted] = useState(ROWS_AT_ONCE);
  // Untracked files come without status and counts here, so they are filled in to let one row
  // function serve both kinds.
  const untracked = changes.untrackedFiles.map((file): GitChangedFile => ({
    ...file,
    status: "untracked",
    additions: 0,
    deletions: 0,
  }));
  // Conflicts come first, so that the cut to the wanted number leaves them in sight for longest;
  // untracked files come last.
  const found = [
    ...changes.files.filter(({ isConflicted }) => isConflicted),
    ...changes.files.filter(({ isConflicted }) => !isConflicted),
    ...untracked,
  ];
  // Without ownPaths this is false for all files, which then fall into one group for each
  // repository.
  const isOwn = (file: GitChangedFile) => ownPaths?.has(fullPathOf(file)) === true;
  const groupOf = (file: GitChangedFile) => `${isOwn(file)} ${file.gitRoot}`;
  // Both filters keep the order of found, so conflicts still lead within the session's own files
  // and within the others.
  const files = [...found.filter(isOwn), ...found.filter((file) => !isOwn(file))];
  // Groups all files, not only those shown, because the titles tell full counts: with 250 files in
  // one group, 200 rows stand under a title that says 250.
  const groups = Map.groupBy(files, groupOf);
  const shown = files.slice(0, wanted);

  // What was there at the first look is no news.
  useEffect(() => {
    // Only the first list becomes the baseline. Later ones leave the stored map alone, or new
    // changes would count as seen at once. A comparison with a base takes no part in this.
    if (!baseRef)
      setSeen((before) => before ?? new Map(changes.files.map((file) => [fullPathOf(file), countsOf(file)])));
  }, [baseRef, changes, setSeen]);

  function rowOf(file: GitChangedFile) {
    const { gitRoot, status, additions, deletions } = file;
    const path = fullPathOf(file);
    // The status belongs to the key, so a path that is listed under two statuses still gives two
    // distinct rows.
    const key = `${status} ${path}`;
    const isOwnChange = !baseRef && status !== "untracked";
    // Against a base, the file's counts may include committed work, so the revert button gets the
    // uncommitted part instead, if there is one.
    const uncommitted = isOwnChange ? file : file.uncommitted;
    // A submodule gets no revert button.
    const revertible = uncommitted?.isSubmodule ? undefined : uncommitted;
    const preview = { gitRoot, dirPath, previewOnly: false, ...(baseRef && { baseRef }) };
    function show(): void {
      setSelected(key);
      openPreview(sessionId, { ...preview, filePath: path }, notePlace());
      // The map is copied because the atom would not notice a change made inside the same map.
      if (isOwnChange) setSeen(new Map(seen).set(path, countsOf(file)));
    }
    return (
      <ChangeRow
        key={key}
        path={path}
        note={noteOf(file)}
        preview={preview}
        isSelected={selected === key}
        isUnseen={isOwnChange && seen !== null && seen.get(path) !== countsOf(file)}
        onClick={show}
        state={
          <ChangeNote isHiddenOnHover={revertible !== undefined}>
            {additions > 0 && <span className="text-success">+{additions}</span>}
            {deletions > 0 && <span className="text-danger">−{deletions}</span>}
            {file.isConflicted ? (
              <Badge tone="danger">有冲突</Badge>
            ) : (
              (status === "untracked" || file.isNew) && <Badge tone="warning">新文件</Badge>
            )}
          </ChangeNote>
        }
      >
        {revertible && <RevertButton file={revertible} dirPath={dirPath} onReverted={onReverted} />}
      </ChangeRow>
    );
  }

  return (
    <>
      {[...Map.groupBy(shown, groupOf)].map(([group, rows]) => {
        const whose = !ownPaths ? "" : isOwn(rows[0]!) ? "本会话改动的 " : "其他未提交的 ";
        return (
          <Section key={group} title={`${legibleName(rows[0]!.gitRoot)} · ${whose}${groups.get(group)!.length} 个文件`}>
            {rows.map(rowOf)}
          </Section>
        );
      })}
      {shown.length < files.length && (
        <Button size="small" kind="quiet" onClick={() => setWanted(wanted + ROWS_AT_ONCE)}>
          显示更多（还有 {files.length - shown.length} 个文件）
        </Button>
      )}
    </>
  );
}
