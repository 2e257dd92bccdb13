/*
 * A button with the current workspace's name that opens a menu of all given workspaces. The caller
 * owns the selection: a pick is checked in choose, handed to onSelect and confirmed with a toast.
 */
import type { AgentWorkspace } from "@riziro/shared/messages";
import { ChevronDown, Folder } from "lucide-react";
import { toast } from "../../lib/toast";
import { Button } from "../../ui/button";
import { Menu, MenuChoice } from "../../ui/menu";

interface AgentWorkspaceSwitcherProps {
  workspaces: readonly Pick<AgentWorkspace, "id" | "name">[];
  currentWorkspaceId: string | null;
  /**
   * Shown as given, not looked up in workspaces, so the caller keeps it in step with
   * currentWorkspaceId.
   */
  workspaceName: string;
  onSelect(workspaceId: string): void;
}

/** For a page that shows one workspace at a time. */
export function AgentWorkspaceSwitcher({
  workspaces,
  currentWorkspaceId,
  workspaceName,
  onSelect,
}: AgentWorkspaceSwitcherProps) {
  function choose(id: string) {
    const chosen = workspaces.find((workspace) => workspace.id === id);
    // Picking the current workspace again does nothing. While currentWorkspaceId is null, every
    // listed one counts as a change.
    if (!chosen || id === currentWorkspaceId) return;
    onSelect(id);
    // Not reached if onSelect throws.
    toast.success(`已切换到工作区「${chosen.name}」`);
  }
  return (
    <Menu
      align="end"
      trigger={
        <Button icon={<Folder />} aria-label={`切换工作区，当前为${workspaceName}`}>
          <span className="flex items-center gap-1.5">
            <span className="max-w-45 truncate">{workspaceName}</span>
            <ChevronDown className="size-4 shrink-0 text-muted-foreground" />
          </span>
        </Button>
      }
    >
      <MenuChoice
        value={currentWorkspaceId ?? ""}
        options={workspaces.map(({ id, name }) => ({ value: id, label: name }))}
        onChange={choose}
      />
    </Menu>
  );
}
