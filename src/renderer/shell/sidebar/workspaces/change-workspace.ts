import type { AgentWorkspace } from "@riziro/shared/messages";
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import { notePlace, type NotedPlace } from "../../../lib/hands";
import { toast } from "../../../lib/toast";
import {
  createSession,
  currentSessionIdAtom,
  deletingHere,
  markCore,
  toFront,
  writeOnAfterPress,
  type Store,
} from "../../../state";
import {
  adoptWorkspace,
  agentSessionsAtom,
  agentSessionsByIdAtom,
  agentWorkspacesAtom,
  chosenWorkspaceIdAtom,
  isProjectFolder,
} from "../../../state/agents";
import { activeMainViewAtom } from "../../../state/main-view/main-view";
import type { DropPlace } from "../../../ui/row-drag";
import { interruptedBy, reporting } from "../rows/change-session";
import { foldedWorkspaceIdsAtom, listViewAtom, pendingDeletionAtom } from "../sidebar-atoms";
import { sortedWorkspacesAtom, workspaceSortModeAtom } from "./workspace-order";

export function setFolded(store: Store, id: string, isFolded: boolean): void {
  const others = store.get(foldedWorkspaceIdsAtom).filter((each) => each !== id);
  store.set(foldedWorkspaceIdsAtom, isFolded ? [...others, id] : others);
}

/** New sessions begin there from now on. So does the one that is in front and has not begun yet. */
export function chooseWorkspace(store: Store, workspaceId: string): void {
  store.set(activeMainViewAtom, "conversations");
  store.set(chosenWorkspaceIdAtom, workspaceId);
  setFolded(store, workspaceId, false);
  const inFront = store.get(agentSessionsByIdAtom).get(store.get(currentSessionIdAtom) ?? "");
  if (!inFront?.draft || inFront.workspaceId === workspaceId) return;
  const lead = async (place: NotedPlace) => void (await createSession(store, "agent", place, { workspaceId }));
  void writeOnAfterPress(store, toFront(store, lead));
}

/** Creates a workspace, and opens a place to write in it. Fails with the host's words. */
export async function createWorkspace(store: Store, name: string): Promise<void> {
  const place = notePlace();
  const workspace = await desktopAPI.createAgentWorkspace(name);
  adoptWorkspace(store, workspace);
  await enterWorkspace(store, workspace, place);
}

/** Brings it into sight, and opens a place to write in it. */
export async function enterWorkspace(store: Store, { id, archived }: AgentWorkspace, place: NotedPlace): Promise<void> {
  if (archived) await reporting("取出项目失败", desktopAPI.updateAgentWorkspace(id, { archived: false }));
  store.set(listViewAtom, "current");
  setFolded(store, id, false);
  await createSession(store, "agent", place, { workspaceId: id });
}

/** The answer tells whether the host has taken the name; if not, the user knows why. */
export async function renameWorkspace(store: Store, id: string, name: string): Promise<boolean> {
  try {
    const renamed = await desktopAPI.updateAgentWorkspace(id, { name });
    store.set(agentWorkspacesAtom, (list) => list.map((each) => (each.id === id ? renamed : each)));
    return true;
  } catch (error) {
    toast.error("项目重命名失败", { description: failureText(error) });
    return false;
  }
}

/** Puts a workspace beside another. The order that is shown becomes the person's own, however it was sorted. */
export function moveWorkspace(store: Store, movedId: string, { id, position }: DropPlace): void {
  const others = store.get(sortedWorkspacesAtom).flatMap((each) => (each.id === movedId ? [] : [each.id]));
  const orderedIds = others.toSpliced(others.indexOf(id) + Number(position === "after"), 0, movedId);
  const isSameCore = markCore(store);
  const moving = desktopAPI.reorderAgentWorkspaces(orderedIds).then((ordered) => {
    if (!isSameCore()) return;
    store.set(agentWorkspacesAtom, ordered);
    store.set(workspaceSortModeAtom, "manual");
  });
  void reporting("项目顺序没能保存", moving);
}

/** The workspace leaves the list with its sessions, or comes back. Nothing is deleted or stopped. */
export function toggleWorkspaceArchive({ id, name, archived = false }: AgentWorkspace): void {
  const changing = desktopAPI.updateAgentWorkspace(id, { archived: !archived }).then(() => {
    if (!archived) toast.success(`已收纳「${name}」`, { description: "可以在“已归档的会话”里取出" });
  });
  void reporting(archived ? "取出项目失败" : "收纳项目失败", changing);
}

/** The default workspace can be neither put away nor deleted. */
export const isDefaultWorkspace = ({ slug }: AgentWorkspace) => slug === "default";

export async function askToDeleteWorkspace(store: Store, workspace: AgentWorkspace): Promise<void> {
  const { id, name } = workspace;
  const sessionIds = store.get(agentSessionsAtom).flatMap((each) => (each.workspaceId === id ? [each.id] : []));
  const common = { isSameCore: markCore(store), confirmTestId: "confirm-workspace-removal" };
  const interrupted = await interruptedBy(store, sessionIds);
  if (isProjectFolder(workspace)) {
    return store.set(pendingDeletionAtom, {
      title: "从 Riziro 移除项目",
      warning: `将从 Riziro 列表中移除「${name}」。${interrupted}它的自动任务会暂停，Agent 之前对文件的改动不能再撤回。不会删除项目文件或 .riziro 目录，之后可以重新绑定这个文件夹。`,
      confirmLabel: "从 Riziro 移除",
      busyLabel: "移除中...",
      failure: "移除项目失败",
      ...common,
      async remove() {
        await deletingHere(sessionIds, () => desktopAPI.removeProjectWorkspace(id));
        toast.success("已从 Riziro 移除", { description: `「${name}」的项目文件与 .riziro 目录都保留在原位` });
      },
    });
  }
  store.set(pendingDeletionAtom, {
    title: "确认删除项目",
    warning: `${interrupted}将删除「${name}」及其绑定的所有会话、自动任务、MCP、Skills、工作区文件和本地项目目录。附加目录和附加文件只会移除引用，不会删除原始文件。删除后无法恢复。`,
    confirmLabel: "删除项目",
    busyLabel: "删除中...",
    failure: "删除项目失败",
    ...common,
    async remove() {
      await deletingHere(sessionIds, () => desktopAPI.deleteAgentWorkspace(id));
      toast.success("项目已删除", { description: `已删除「${name}」及其绑定资源` });
    },
  });
}
