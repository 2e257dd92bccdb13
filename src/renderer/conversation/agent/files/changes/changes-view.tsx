/*
 * Shows the changes of a session's folders, or of a worktree chosen in their place, and lists
 * apart what the agent wrote that git doesn't report. The outer view holds the chosen worktree and
 * the dialog for repositories; the inner one loads the data and draws it. Git's answer and the
 * agent's own record are brought to full paths, so that a file found in both is listed once. While
 * the lists are open, the agent's changes are marked as seen.
 */
import type { AgentFileChange } from "@riziro/shared/messages";
import { useAtom, useAtomValue, useSetAtom } from "jotai";
import { FileDiff, FolderGit2 } from "lucide-react";
import { useCallback, useEffect, useState } from "react";
import { desktopAPI } from "../../../../lib/desktop-api";
import { notePlace } from "../../../../lib/hands";
import { useOpenFilePreview } from "../../../../state";
import { Badge } from "../../../../ui/badge";
import { Button } from "../../../../ui/button";
import { EmptyState } from "../../../../ui/empty-state";
import { LongList } from "../../../../ui/long-list";
import { StatusNotice } from "../../../../ui/status-notice";
import { panelStateOf } from "../panel-state";
import { isAgentNote, joinPath, legibleName, parentOf, pathBelow } from "../../../../lib/paths";
import { Section } from "../section";
import { foldersOf, useFileData, usePlaces } from "../session-places";
import { ChangeNote, ChangeRow } from "./change-row";
import { fullPathOf, RepositoryChanges } from "./repository-changes";
import { RepositoriesDialog } from "./repositories-dialog";
import { WorktreeSelector } from "./worktree-selector";

/**
 * Used both to load a worktree's changes and as the base handed to RepositoryChanges; the two have
 * to agree.
 */
const BASE_BRANCH = "origin/main";

/** What git sees as changed where the session works, and what the agent has written besides. */
export function ChangesView() {
  const { sessionId, workspaceSlug } = usePlaces();
  const [worktree, setWorktree] = useAtom(panelStateOf(sessionId).worktree);
  const [isChoosing, setIsChoosing] = useState(false);
  // A counter that serves as the selector's key. Raising it mounts the selector afresh after the
  // repositories have changed.
  const [listing, setListing] = useState(0);
  // The lists are keyed by the worktree's path, so a switch starts them with fresh state and one
  // worktree's files don't linger under another.
  return (
    <>
      <WorktreeSelector key={listing} selected={worktree} onSelect={setWorktree} />
      <ChangeLists
        key={worktree?.path}
        worktreePath={worktree?.path}
        onChooseRepositories={() => setIsChoosing(true)}
      />
      <RepositoriesDialog
        workspaceSlug={workspaceSlug}
        isOpen={isChoosing}
        onClose={() => setIsChoosing(false)}
        onChanged={() => {
          // The chosen worktree may be of the repository that was taken off.
          setWorktree(null);
          setListing((count) => count + 1);
        }}
      />
    </>
  );
}

interface ChangeListsProps {
  worktreePath: string | undefined;
  onChooseRepositories(): void;
}

function ChangeLists({ worktreePath, onChooseRepositories }: ChangeListsProps) {
  const places = usePlaces();
  const { sessionId, cwd, version } = places;
  const openPreview = useOpenFilePreview();
  const state = panelStateOf(sessionId);
  // One string compares by value, whereas a new array in every render would give `load` a new
  // identity each time. A path can't contain the null character, so splitting restores the same
  // entries.
  const scopes = [...foldersOf(places), ...places.attachedToSession.files, ...places.attachedToWorkspace.files].join(
    "\0",
  );
  // A worktree is compared with the base branch; without one, the unstaged changes of the
  // session's folders and attached files are asked for.
  const load = useCallback(
    () =>
      worktreePath
        ? desktopAPI.getWorktreeChanges(worktreePath, BASE_BRANCH, sessionId)
        : desktopAPI.getUnstagedChanges(cwd, undefined, undefined, scopes.split("\0"), sessionId),
    [worktreePath, sessionId, cwd, scopes],
  );
  const { value: changes, failure, reload } = useFileData(load, version);

  const agentChanges = useAtomValue(state.agentChanges);
  const hasUnseen = useAtomValue(state.hasUnseenChanges);
  const setSeenUntil = useSetAtom(state.seenUntil);
  // A command may have written its files long before it ends, and only then are they known as its own.
  const newest = Math.max(0, ...agentChanges.map(({ at }) => at));
  const loadWatched = useCallback(() => desktopAPI.getAgentFileChanges(sessionId), [sessionId]);
  // Adding the two makes the number move when either rises: version 3 with newest 1000 gives 1003,
  // and a change at 1200 gives 1203.
  const { value: watched } = useFileData(loadWatched, version + newest);
  // Runs again when something newer arrives while the view is open, so the unseen mark doesn't
  // stay on for changes already on screen.
  useEffect(() => {
    if (hasUnseen) setSeenUntil(newest);
  }, [hasUnseen, newest, setSeenUntil]);

  if (failure) return <StatusNotice message={failure} onRetry={reload} />;
  if (!changes)
    return (
      <div className="animate-appear-late">
        <StatusNotice isLoading message="加载中..." />
      </div>
    );

  const { failures = [], isGitRepo } = changes;
  const inGit = new Set([...changes.files, ...changes.untrackedFiles].map(fullPathOf));
  // A worktree has no list of the agent's own files. Otherwise the host's record is preferred,
  // with the changes in panel state filling in until it arrives.
  const written = worktreePath ? [] : (watched?.filter(({ path }) => !isAgentNote(path)) ?? agentChanges);
  // Relative paths must become full ones here, or the lookup in `inGit` below would miss them and
  // list a file twice.
  const own = written.map(({ path, ...change }) => ({ ...change, path: joinPath(cwd, path) }));
  // Say git reports a.ts, a command made b.js, and the agent wrote c.md, which git doesn't report.
  // In a repository just c.md remains; outside one, b.js stays as well.
  const others = own
    // Where git keeps watch, what a command has made besides is what git was told to ignore.
    .filter(({ path, isByCommand }) => !inGit.has(path) && !(isGitRepo && isByCommand));
  // The note is the parent folder relative to the working directory, or taken from the full path
  // if the file lies outside it.
  const rowOf = ({ path, kind }: AgentFileChange) => (
    <li key={path}>
      <ChangeRow
        path={path}
        note={parentOf(pathBelow(cwd, path) ?? path)}
        onClick={() => openPreview(sessionId, { filePath: path }, notePlace())}
        state={
          <ChangeNote>
            {kind === "created" ? <Badge tone="success">新建</Badge> : <Badge tone="primary">已编辑</Badge>}
          </ChangeNote>
        }
      />
    </li>
  );
  // Repositories that couldn't be read count towards the total below, so a failure never appears
  // together with the claim that nothing has changed.
  return (
    <>
      {failures.map(({ gitRoot, reason }) => (
        <StatusNotice key={gitRoot} message={`无法读取“${legibleName(gitRoot)}”的改动：${reason}`} onRetry={reload} />
      ))}
      {!worktreePath && own.length === 0 && inGit.size > 0 && (
        <p className="px-2 pb-2 text-caption text-muted-foreground">这个会话没有改动文件。</p>
      )}
      <RepositoryChanges
        changes={changes}
        dirPath={worktreePath ?? cwd}
        baseRef={worktreePath && BASE_BRANCH}
        ownPaths={worktreePath ? undefined : new Set(own.map(({ path }) => path))}
        onReverted={reload}
      />
      {others.length > 0 && (
        <Section title={isGitRepo ? "Agent 写过的其他文件" : "Agent 写过的文件"}>
          <LongList label="文件" className="flex flex-col" items={others} rowOf={rowOf} />
        </Section>
      )}
      {inGit.size + others.length + failures.length === 0 && (
        <EmptyState
          icon={<FileDiff />}
          title="没有改动"
          description={
            isGitRepo ? "所有文件都与最近一次提交一致。" : "这里不是 Git 仓库。Agent 新建或编辑的文件会列在这里。"
          }
        />
      )}
      {/* Who works without Git has no use for it. */}
      {isGitRepo && (
        <div className="flex justify-center pb-2 text-muted-foreground">
          <Button size="small" kind="quiet" icon={<FolderGit2 />} onClick={onChooseRepositories}>
            其他仓库的 worktree…
          </Button>
        </div>
      )}
    </>
  );
}
