/*
 * Shows the repositories of a workspace in a dialog and lets the user add or remove them. The list
 * comes from the host through one load, which runs again when the dialog opens and after each
 * successful change. Adding and removing both end in the same step, which reloads the list here
 * and tells the parent, so the dialog and whatever offers the worktrees stay in step.
 */
import type { WorktreeRepo } from "@riziro/shared/messages";
import { useStore } from "jotai";
import { FolderGit2, FolderPlus, Trash2 } from "lucide-react";
import { useCallback, useEffect } from "react";
import { desktopAPI } from "../../../../lib/desktop-api";
import { legibleName, parentOf } from "../../../../lib/paths";
import { useAction } from "../../../../lib/use-action";
import { useHostData } from "../../../../lib/use-host-data";
import { chooseFolder } from "../../../../state";
import { Button } from "../../../../ui/button";
import { Dialog } from "../../../../ui/dialog";
import { IconButton } from "../../../../ui/icon-button";
import { SettingGroup } from "../../../../ui/setting-group";
import { SettingRow } from "../../../../ui/setting-row";
import { StatusNotice } from "../../../../ui/status-notice";

interface RepositoriesDialogProps {
  workspaceSlug: string;
  isOpen: boolean;
  onClose(): void;
  /** Another list of worktrees can be chosen from now. */
  onChanged(): void;
}

/** Repositories in attached folders are there by themselves. */
const isListed = ({ worktreesPath }: WorktreeRepo) => worktreesPath !== "";

/** The repositories whose worktrees all sessions of a workspace can look at. */
export function RepositoriesDialog({ workspaceSlug, isOpen, onClose, onChanged }: RepositoriesDialogProps) {
  const store = useStore();
  // Keyed by the slug, so another workspace gets a load function of its own.
  const load = useCallback(() => desktopAPI.getWorktreeRepos(workspaceSlug), [workspaceSlug]);
  const { value: repos, failure, reload } = useHostData("worktree 仓库", load);
  useEffect(() => {
    // Another window may have changed them.
    if (isOpen) reload();
  }, [isOpen, reload]);
  // Called only after the host has accepted a change; a rejected call leaves the action before
  // this and the parent hears nothing.
  const changed = () => {
    reload();
    onChanged();
  };
  // The folder is asked for inside the action, so the button shows as busy while the chooser is
  // open as well as during the call.
  const add = useAction("仓库没能添加", async () => {
    const repoPath = await chooseFolder(store, { title: "选择 Git 仓库" });
    // A chooser closed without a choice ends the action quietly, with no call and no reload.
    if (!repoPath) return;
    // The worktrees path is the folder around the repository, not the repository itself. It also
    // decides, through isListed, whether the row gets a remove button.
    const repo = { name: legibleName(repoPath), repoPath, worktreesPath: parentOf(repoPath) };
    await desktopAPI.addWorktreeRepo(workspaceSlug, repo);
    changed();
  });
  // One action serves all rows, so while one repository is being removed each remove button shows
  // as busy. The repository is named to the host by its path, which is also the row's key.
  const remove = useAction("仓库没能移除", async ({ repoPath }: WorktreeRepo) => {
    await desktopAPI.removeWorktreeRepo(workspaceSlug, repoPath);
    changed();
  });
  return (
    <Dialog
      isOpen={isOpen}
      onClose={onClose}
      title="其他仓库的 worktree"
      description="这里的仓库不必附加到会话，它们的 worktree 也能在「改动」里查看。附加文件夹里的仓库会自动出现。"
      actions={
        <Button kind="primary" icon={<FolderPlus />} isBusy={add.isBusy} onClick={() => add.run()}>
          添加仓库…
        </Button>
      }
    >
      {failure && <StatusNotice message={failure} onRetry={reload} />}
      {repos?.length === 0 && <p className="text-control text-muted-foreground">还没有仓库。</p>}
      {repos && repos.length > 0 && (
        <SettingGroup>
          {repos.map((repo) => (
            <SettingRow
              key={repo.repoPath}
              icon={<FolderGit2 className="size-4" />}
              label={repo.name}
              description={repo.repoPath}
            >
              {isListed(repo) ? (
                <IconButton
                  label={`移除 ${repo.name}`}
                  icon={<Trash2 />}
                  isBusy={remove.isBusy}
                  onClick={() => remove.run(repo)}
                />
              ) : (
                <span className="text-caption text-muted-foreground">来自附加文件夹</span>
              )}
            </SettingRow>
          ))}
        </SettingGroup>
      )}
    </Dialog>
  );
}
