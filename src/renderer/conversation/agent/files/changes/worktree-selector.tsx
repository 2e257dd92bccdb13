/*
 * Gathers the linked worktrees of the workspace's repositories and the session's folders and
 * offers them in a menu beside the session's own changes. The load lists the worktrees of each
 * repository side by side, drops main and repeated ones, and leaves out repositories with nothing
 * left. The choice itself is held by the parent, where null stands for the session's own changes.
 */
import type { GitWorktree } from "@riziro/shared/messages";
import { ChevronDown, GitBranch, RefreshCw } from "lucide-react";
import { Fragment, useCallback } from "react";
import { desktopAPI } from "../../../../lib/desktop-api";
import { Button } from "../../../../ui/button";
import { IconButton } from "../../../../ui/icon-button";
import { Menu, MenuCheckItem, MenuHeading } from "../../../../ui/menu";
import { legibleName } from "../../../../lib/paths";
import { useFileData, usePlaces } from "../session-places";

interface WorktreeSelectorProps {
  selected: GitWorktree | null;
  onSelect(worktree: GitWorktree | null): void;
}

/** Chooses between the session's own changes and those of a linked worktree. Without any it is not there. */
export function WorktreeSelector({ selected, onSelect }: WorktreeSelectorProps) {
  const { sessionId, workspaceSlug, cwd, attachedToSession, version } = usePlaces();
  // Joined into one string so that the load depends on the folders' content and not on a new array
  // in each render. NUL cannot occur in a path, so splitting gives back the same folders.
  const folders = [cwd, ...attachedToSession.directories].join("\0");
  const load = useCallback(async () => {
    const configured = await desktopAPI.getWorktreeRepos(workspaceSlug);
    const repos = [
      ...configured,
      ...folders.split("\0").map((repoPath) => ({ name: legibleName(repoPath), repoPath })),
    ];
    // A folder that cannot be listed counts as having no worktrees, so one failure does not empty
    // the whole menu.
    const listed = await Promise.all(
      repos.map(({ repoPath }) => desktopAPI.listWorktrees(repoPath, sessionId).catch(() => [])),
    );
    // Several folders may lie in one repository.
    const known = new Set<string>();
    // Runs in order after all answers are in, so the first repository to name a worktree keeps it,
    // and configured ones come before the session's folders. Set.add returns the set, which is
    // truthy, so the filter records a path and keeps it in one step. If two folders both report
    // /w/a, the second is left with an empty list and drops out.
    return repos
      .map(({ name, repoPath }, place) => ({
        name,
        repoPath,
        worktrees: listed[place]!.filter(({ isMain, path }) => !isMain && !known.has(path) && known.add(path)),
      }))
      .filter(({ worktrees }) => worktrees.length > 0);
  }, [sessionId, workspaceSlug, folders]);
  const { value, reload } = useFileData(load, version);
  const repos = value ?? [];
  // A selected worktree keeps the menu there even when no list has it any more, or there would be
  // no way back to the session's changes.
  if (repos.length === 0 && !selected) return null;

  const trigger = (
    <Button size="small" kind="quiet">
      <span className="flex min-w-0 items-center gap-1.5">
        <GitBranch aria-hidden className="size-4 shrink-0 text-muted-foreground" />
        <span className={`min-w-0 one-line ${selected ? "font-medium text-primary" : ""}`}>
          {selected?.branch ?? "会话改动"}
        </span>
        <ChevronDown aria-hidden className="size-3.5 shrink-0 text-muted-foreground" />
      </span>
    </Button>
  );
  return (
    <div className="mb-1 flex items-center justify-between pr-0.5">
      <Menu trigger={trigger}>
        <MenuCheckItem checked={!selected} onChange={() => onSelect(null)}>
          会话改动
        </MenuCheckItem>
        {repos.map(({ name, repoPath, worktrees }) => (
          <Fragment key={repoPath}>
            {repos.length > 1 && <MenuHeading>{name}</MenuHeading>}
            {worktrees.map((worktree) => (
              <MenuCheckItem
                key={worktree.path}
                checked={worktree.path === selected?.path}
                onChange={() => onSelect(worktree)}
                trailing={<span className="ml-4 font-mono text-caption text-muted-foreground">{worktree.head}</span>}
              >
                {worktree.branch}
              </MenuCheckItem>
            ))}
          </Fragment>
        ))}
      </Menu>
      <IconButton size="small" label="刷新 worktree 列表" icon={<RefreshCw />} onClick={reload} />
    </div>
  );
}
