/*
 * Carries out pinning, archiving, marking, renaming by model, exporting and deleting for sessions
 * of either type, mostly through the functions that sessionKinds holds for the type. Work that can
 * fail passes through one helper, which turns a rejection into a toast. Deletion is different:
 * here it is only prepared as a pending question in an atom, and its remove function runs later,
 * when something calls it.
 */
import { deletionOrder } from "@riziro/shared/sessions";
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import { toast } from "../../../lib/toast";
import { closeTabsOf, deletingHere, markCore, type ListedSession, type SessionType, type Store } from "../../../state";
import {
  agentSessionsAtom,
  agentWorkspacesAtom,
  isProjectFolder,
  setUnread,
  workingSessionsAtom,
} from "../../../state/agents";
import { sessionKinds } from "../../session-kinds";
import { pendingDeletionAtom, regeneratingTitleIdsAtom } from "../sidebar-atoms";
import { focusNextRow } from "./row-focus";

// What a person does with a session besides reading it. The host tells every window of the change.

export const togglePin = (store: Store, type: SessionType, id: string) =>
  reporting("置顶状态没能保存", sessionKinds[type].togglePin(store, id));

export async function toggleArchive(store: Store, type: SessionType, id: string): Promise<void> {
  await reporting("归档状态没能保存", sessionKinds[type].toggleArchive(store, id));
  // The list is drawn without the row only after this, and until then the row has the focus.
  requestAnimationFrame(() => requestAnimationFrame(focusNextRow));
}

export const markUnread = (store: Store, id: string, isUnread: boolean) =>
  reporting(isUnread ? "标记未读失败" : "确认已读失败", setUnread(store, id, isUnread));

/**
 * The id stays in the atom while the work runs, and rows show a spinner for it. Because reporting
 * swallows the rejection, the last line is reached after a failure as well.
 */
export async function regenerateTitle(store: Store, type: SessionType, id: string): Promise<void> {
  store.set(regeneratingTitleIdsAtom, (ids) => [...ids, id]);
  await reporting("重新生成标题失败", sessionKinds[type].regenerateTitle(store, id));
  store.set(regeneratingTitleIdsAtom, (ids) => ids.filter((each) => each !== id));
}

/**
 * An empty path brings no toast, neither of success nor of failure.
 */
export const exportAsMarkdown = (id: string) =>
  reporting(
    "会话没能导出",
    desktopAPI
      .exportAgentSessionAsMarkdown(id)
      .then((path) => path && toast.success("会话已导出", { description: path })),
  );

/** What would be broken off if these sessions went, in whichever window. */
export async function interruptedBy(store: Store, ids: readonly string[]): Promise<string> {
  const working = store.get(workingSessionsAtom);
  // A failed query counts as no busy terminals, so that the question can still be asked.
  const busyTerminals = await desktopAPI.listBusyTerminals(ids).catch(() => []);
  const interrupted = [
    ...(ids.some((id) => working.has(id)) ? ["正在进行的任务"] : []),
    ...(busyTerminals.length > 0 ? ["终端里的命令"] : []),
  ];
  // With both kinds at work this gives "正在进行的任务和终端里的命令会中断。", and with neither an empty string that
  // vanishes in the warning.
  return interrupted.length > 0 ? `${interrupted.join("和")}会中断。` : "";
}

export async function askToDeleteSession(
  store: Store,
  type: SessionType,
  { id, title, workspaceId }: ListedSession,
): Promise<void> {
  // The workspace decides what the warning says about files: those in a project folder stay, the
  // others go with the session.
  const workspace = store.get(agentWorkspacesAtom).find((each) => each.id === workspaceId);
  const fateOfFiles =
    workspace && isProjectFolder(workspace)
      ? "Agent 写在项目里的文件不受影响。"
      : "Agent 在这个会话的文件夹里写下的文件会一并删除。";
  const ids = deletionOrder(id, store.get(agentSessionsAtom));
  // The session itself is among the ids, so three ids mean two children.
  const children = ids.length - 1;
  const besides = children > 0 ? `并将同时永久删除 ${children} 个协作子会话。` : "确定要删除这个对话吗？";
  // Awaited before the question is set, so the warning describes the moment of asking and not that
  // of confirming.
  const interrupted = type === "agent" ? await interruptedBy(store, ids) : "";
  store.set(pendingDeletionAtom, {
    title: "确认删除对话",
    name: title,
    warning: `${interrupted}${type === "agent" ? fateOfFiles : ""}删除后将无法恢复，${besides}`,
    confirmLabel: "删除",
    failure: type === "chat" ? "删除对话失败" : "删除未确认",
    isSameCore: markCore(store),
    // Tabs close only once the removal has succeeded; a rejection is passed on to the caller.
    remove: () => deletingHere(ids, () => sessionKinds[type].remove(store, id).then(() => closeTabsOf(store, [id]))),
  });
}

/** Ends with the work, and tells the user when that has failed. The host's words can begin with the same ones. */
export async function reporting(failure: string, work: Promise<unknown>): Promise<void> {
  try {
    await work;
  } catch (error) {
    console.error(`[侧边栏] ${failure}`, error);
    // The prefix would repeat the toast's title: "会话没能导出：磁盘已满" is shown as "磁盘已满".
    toast.error(failure, { description: failureText(error).replace(`${failure}：`, "") });
  }
}
