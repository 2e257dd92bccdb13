/** Workspaces that are folders of the person's: choosing one, and knowing how it fares. */
import type { AgentWorkspace, ProjectStatus, ProjectWorkspaceResult } from "@riziro/shared/messages";
import { atom, useAtomValue } from "jotai";
import { useCallback, useEffect } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { joinPath } from "../../lib/paths";
import { toast } from "../../lib/toast";
import { useHostData } from "../../lib/use-host-data";
import { chooseFolder, type FolderQuestion } from "../core-target/choose-folder";
import { markCore, type Store } from "../core-target/core-target-atoms";
import { agentWorkspacesAtom } from "./workspaces";

/**
 * A workspace marked as degraded still counts as a project, whatever its storage mode says.
 */
export const isProjectFolder = ({ storageMode, degradedFromProject }: AgentWorkspace) =>
  storageMode === "project" || degradedFromProject === true;

/** From opening the system's dialog until the host has answered. */
export const isPickingProjectAtom = atom(false);

/** The project whose requests the person is looking at. */
export const reviewedProjectIdAtom = atom<string | null>(null);

/**
 * A known workspace is replaced at its own place, so the list keeps its order; a new one goes
 * first.
 */
export function adoptWorkspace(store: Store, workspace: AgentWorkspace): void {
  store.set(agentWorkspacesAtom, (list) => {
    const place = list.findIndex(({ id }) => id === workspace.id);
    return place < 0 ? [workspace, ...list] : list.with(place, workspace);
  });
}

/**
 * What differs between binding, opening and relocating; `pickProject` runs the steps they share.
 */
interface FolderFlow {
  onCore: Omit<FolderQuestion, "title">;
  failure: string;
  take(rootPath: string): Promise<ProjectWorkspaceResult>;
  success(result: ProjectWorkspaceResult, wasProject: boolean): [title: string, description: string];
}

/** As every Core can tell it, too. */
async function isProjectAlready(rootPath: string): Promise<boolean> {
  const manifest = joinPath(rootPath, ".riziro/riziro.json");
  // A failed check counts as "no project". The answer only chooses the words of the success toast,
  // so it must not stop the flow.
  const found = await desktopAPI.checkPathsType([manifest]).catch(() => undefined);
  return found !== undefined && found.files.length > 0;
}

/** Undefined when the person has cancelled, or has been told why not. */
async function pickProject(store: Store, flow: FolderFlow): Promise<AgentWorkspace | undefined> {
  // There is no await between this check and the set below, so two quick clicks cannot both get
  // through.
  if (store.get(isPickingProjectAtom)) return undefined;
  store.set(isPickingProjectAtom, true);
  // Taken before the first await and asked after each one: when the Core has changed meanwhile,
  // the result must not enter the list of the other Core.
  const isSameCore = markCore(store);
  let failure = "无法打开文件夹选择器";
  try {
    const rootPath = await chooseFolder(
      store,
      { ...flow.onCore, title: "选择 Core 上的项目文件夹" },
      desktopAPI.selectProjectFolder,
    );
    if (!rootPath || !isSameCore()) return undefined;
    // Has to be asked before `take`, which may itself write the configuration; asked afterwards, a
    // newly bound folder could pass for an old project.
    const wasProject = await isProjectAlready(rootPath);
    if (!isSameCore()) return undefined;
    // Up to here an error is reported as a failure of the folder chooser, from here on as one of
    // the flow itself.
    failure = flow.failure;
    const result = await flow.take(rootPath);
    if (!isSameCore()) return undefined;
    adoptWorkspace(store, result.workspace);
    const [title, description] = flow.success(result, wasProject);
    toast.success(title, { description });
    for (const warning of result.warnings) toast.warning(warning, { duration: 15_000 });
    return result.workspace;
  } catch (error) {
    toast.error(failure, { description: failureText(error) });
    return undefined;
  } finally {
    // Reached by the early returns as well, so cancelling does not block the next attempt.
    store.set(isPickingProjectAtom, false);
  }
}

/**
 * `created` tells whether the workspace is new to the list, `wasProject` whether the folder had
 * its manifest before. A folder with a manifest that is not yet listed gives true for both, and
 * the toast says that its existing configuration is kept.
 */
const opened: FolderFlow["success"] = ({ workspace: { name }, created }, wasProject) => {
  if (!created) return [wasProject ? "已识别 Riziro 项目" : "项目已在列表中", `已切换到「${name}」`];
  return wasProject
    ? ["已识别 Riziro 项目", `已加入「${name}」，沿用既有的 .riziro 配置`]
    : ["项目已绑定", `已为「${name}」生成 .riziro 配置`];
};

export const bindProjectFolder = (store: Store) =>
  pickProject(store, {
    onCore: { needsName: true, confirmLabel: "创建项目" },
    failure: "绑定项目文件夹失败",
    take: (rootPath) => desktopAPI.createProjectWorkspace({ rootPath }),
    success: opened,
  });

export const openProjectFolder = (store: Store) =>
  pickProject(store, {
    onCore: { confirmLabel: "打开此文件夹" },
    failure: "打开项目失败",
    take: (rootPath) => desktopAPI.openProjectWorkspace({ rootPath }),
    success: opened,
  });

export const relocateProject = (store: Store, id: string) =>
  pickProject(store, {
    onCore: {
      confirmLabel: "重新定位到此文件夹",
      startIn: store.get(agentWorkspacesAtom).find((workspace) => workspace.id === id)?.rootPath,
    },
    failure: "重新定位项目失败",
    take: (rootPath) => desktopAPI.relocateProjectWorkspace({ id, rootPath }),
    success: ({ workspace: { name, rootPath } }) => ["项目已重新定位", `「${name}」现在位于 ${rootPath}`],
  });

const LOOKS_FOR_FOLDER_MS = 3000;
const UNEVENTFUL: ProjectStatus = { isAway: false, claims: [] };

/** Counts what makes one doubt that the folders are still there: messages that could not be sent to them. */
export const projectDoubtsAtom = atom(0);

/** People move folders and pull changes in other programs, so it is looked at anew when they come back. */
export function useProjectStatus(workspace: AgentWorkspace | undefined): ProjectStatus {
  const id = workspace && isProjectFolder(workspace) ? workspace.id : undefined;
  // The id travels with the answer, so that an answer can be matched to the workspace it was asked
  // for. Without an id the host is not asked at all.
  const load = useCallback(async () => ({ id, status: id ? await desktopAPI.getProjectStatus(id) : UNEVENTFUL }), [id]);
  const { value, reload } = useHostData("项目状态", load);
  const doubts = useAtomValue(projectDoubtsAtom);
  // The counter starts at 0, so the first showing causes no second read; each later increase
  // causes one.
  useEffect(() => {
    if (id && doubts > 0) reload();
  }, [id, doubts, reload]);
  useEffect(() => {
    if (!id) return undefined;
    window.addEventListener("focus", reload);
    const releases = [
      desktopAPI.onAgentWorkspacesChanged(reload),
      desktopAPI.onCapabilitiesChanged(reload),
      () => window.removeEventListener("focus", reload),
    ];
    return () => releases.forEach((release) => release());
  }, [id, reload]);
  // After a switch from one project to another, `value` may still hold the answer for the first.
  // Its id does not match then, and the uneventful status stands in until the new answer is there.
  const status = value && value.id === id ? value.status : UNEVENTFUL;
  // Nobody tells when a disk is back.
  useEffect(() => {
    // The timer lives only while the folder is away: the first answer that says otherwise changes
    // `isAway`, and the cleanup stops it.
    if (!status.isAway) return undefined;
    const timer = setInterval(reload, LOOKS_FOR_FOLDER_MS);
    return () => clearInterval(timer);
  }, [status.isAway, reload]);
  return status;
}
