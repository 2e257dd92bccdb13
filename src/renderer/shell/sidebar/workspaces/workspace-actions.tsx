/*
 * Defines what a workspace's menu offers, in three groups: working with it, ordering it, and
 * putting it away or removing it. Each entry works on a `WorkspaceSubject`, the store plus one
 * workspace, and decides from it whether it applies and what it runs. The entries hold little
 * logic themselves and hand the work to functions of the state and of `change-workspace`. The
 * order is read from the store at each call, so moves follow the list as it is sorted then.
 */
import type { AgentWorkspace } from "@riziro/shared/messages";
import { useAtom } from "jotai";
import {
  Archive,
  ArchiveRestore,
  ArrowDown,
  ArrowUp,
  ArrowUpDown,
  FolderMinus,
  FolderSearch,
  PencilLine,
  Plus,
  ShieldCheck,
  Trash2,
} from "lucide-react";
import type { ActionGroups } from "../../../controls/actions";
import type { Store } from "../../../state";
import { isProjectFolder, relocateProject, reviewedProjectIdAtom } from "../../../state/agents";
import { MenuChoice } from "../../../ui/menu";
import { workspaceRowId } from "../list/list-items";
import { newSession } from "../new-session";
import { renamedRowAtom } from "../sidebar-atoms";
import { askToDeleteWorkspace, isDefaultWorkspace, moveWorkspace, toggleWorkspaceArchive } from "./change-workspace";
import { sortedWorkspacesAtom, workspaceSortModeAtom, workspaceSortModes } from "./workspace-order";

interface WorkspaceSubject {
  store: Store;
  workspace: AgentWorkspace;
}

const isInUse = ({ workspace }: WorkspaceSubject) => !workspace.archived;
const isProject = ({ workspace }: WorkspaceSubject) => isProjectFolder(workspace);

/** Those in use, in the order that is shown. */
const orderedIds = ({ store }: WorkspaceSubject) =>
  store.get(sortedWorkspacesAtom).flatMap(({ id, archived }) => (archived ? [] : [id]));
/**
 * With ids [a, b, c], b has the neighbours a (-1) and c (1). Past either end the result is
 * undefined. An archived workspace is not in `ids`, its index would be -1 and step 1 would wrongly
 * give the first id, so callers must check `hasOrder` first.
 */
const neighbour = (subject: WorkspaceSubject, step: 1 | -1) => {
  const ids = orderedIds(subject);
  return ids[ids.indexOf(subject.workspace.id) + step];
};
/**
 * A single workspace in use has nowhere to move, so the ordering entries go away.
 */
const hasOrder = (subject: WorkspaceSubject) => isInUse(subject) && orderedIds(subject).length > 1;

/** What can be done with a workspace in the sidebar. */
export const workspaceActions: ActionGroups<WorkspaceSubject> = [
  [
    {
      label: "新建会话",
      icon: () => <Plus />,
      applies: isInUse,
      run: ({ store, workspace }) => void newSession(store, workspace.id),
    },
    {
      label: "重命名",
      icon: () => <PencilLine />,
      shortcut: "rename-item",
      // Only marks the row as being renamed; the name does not change here.
      run: ({ store, workspace }) => store.set(renamedRowAtom, { list: "all", id: workspaceRowId(workspace.id) }),
    },
    {
      label: "重新定位项目…",
      icon: () => <FolderSearch />,
      applies: isProject,
      run: ({ store, workspace }) => void relocateProject(store, workspace.id),
    },
    {
      label: "项目的请求…",
      icon: () => <ShieldCheck />,
      applies: isProject,
      run: ({ store, workspace }) => store.set(reviewedProjectIdAtom, workspace.id),
    },
  ],
  [
    {
      label: "上移",
      icon: () => <ArrowUp />,
      applies: hasOrder,
      isDisabled: (subject) => !neighbour(subject, -1),
      // The `!` relies on `isDisabled` above, since the first workspace has no neighbour before
      // it. In [a, b, c], moving b up places it before a: [b, a, c].
      run: (subject) =>
        moveWorkspace(subject.store, subject.workspace.id, { id: neighbour(subject, -1)!, position: "before" }),
    },
    {
      label: "下移",
      icon: () => <ArrowDown />,
      applies: hasOrder,
      isDisabled: (subject) => !neighbour(subject, 1),
      // Mirrors the entry above: b goes after c, giving [a, c, b].
      run: (subject) =>
        moveWorkspace(subject.store, subject.workspace.id, { id: neighbour(subject, 1)!, position: "after" }),
    },
    { label: "项目排序", icon: () => <ArrowUpDown />, applies: hasOrder, choices: () => <SortModes /> },
  ],
  [
    {
      label: ({ workspace }) => (workspace.archived ? "取出项目" : "收纳项目"),
      icon: ({ workspace }) => (workspace.archived ? <ArchiveRestore /> : <Archive />),
      // The default workspace can be neither archived nor removed, so this check returns in the
      // two entries below.
      applies: ({ workspace }) => !isDefaultWorkspace(workspace),
      run: ({ workspace }) => toggleWorkspaceArchive(workspace),
    },
    {
      label: "从 Riziro 移除",
      icon: () => <FolderMinus />,
      // Excludes the delete entry below: a project folder is offered removal, any other workspace
      // deletion. Both run `askToDeleteWorkspace`.
      applies: ({ workspace }) => !isDefaultWorkspace(workspace) && isProjectFolder(workspace),
      run: ({ store, workspace }) => void askToDeleteWorkspace(store, workspace),
    },
    {
      label: "删除项目",
      icon: () => <Trash2 />,
      tone: "danger",
      applies: ({ workspace }) => !isDefaultWorkspace(workspace) && !isProjectFolder(workspace),
      run: ({ store, workspace }) => void askToDeleteWorkspace(store, workspace),
    },
  ],
];

function SortModes() {
  // The mode lives in an atom, so the choice outlasts this menu.
  const [mode, setMode] = useAtom(workspaceSortModeAtom);
  return <MenuChoice value={mode} options={workspaceSortModes} onChange={(chosen) => setMode(chosen)} />;
}
