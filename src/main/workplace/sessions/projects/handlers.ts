/*
 * Connects the messages that pages send about project folders to `projects`. Most input is passed
 * on as it comes, a missing one as undefined, and paths are checked further in. Only the folder
 * dialog and the status are put together here.
 */
import type { PageMessages } from "@riziro/desktop";
import { isProjectThere } from "@riziro/storage/workspaces";
import type { Projects } from ".";
import type { SessionsPorts } from "../ports";
import type { Workspaces } from "../workspaces";

export function registerProjectHandlers(
  messages: PageMessages,
  ports: SessionsPorts,
  projects: Projects,
  workspaces: Workspaces,
): void {
  messages.handle("agent:select-project-folder", async ({ window }) => {
    const [folder] = await ports.dialogs.openFiles({ window, title: "选择项目文件夹", directories: true });
    return folder ?? null;
  });
  messages.handle("agent:create-project-workspace", (_, input) => projects.create(input?.rootPath, input?.name));
  messages.handle("agent:open-project-workspace", (_, input) => projects.open(input?.rootPath, input?.name));
  messages.handle("agent:relocate-project-workspace", (_, input) => projects.relocate(input?.id, input?.rootPath));
  messages.handle("agent:remove-project-workspace", (_, id) => projects.remove(id, "remove"));

  // The claims of a folder that is away are not asked for, and the page gets an empty list.
  messages.handle("agent:get-project-status", async (_, id) => {
    const workspace = workspaces.known(id);
    const isAway = workspace.storageMode === "project" && !isProjectThere(workspace.rootPath);
    return { isAway, claims: isAway ? [] : await projects.approvals.claimsOf(workspace) };
  });
  // Anything but a literal true is stored as a refusal, even the text "true".
  messages.handle("agent:set-project-approval", (_, id, claim, approved) =>
    projects.approvals.decide(workspaces.known(id), claim, approved === true),
  );
}
