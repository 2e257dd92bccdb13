/*
 * Connects the page's workspace messages to the workspace list. Names and the order are checked
 * here before they reach it, and deletion goes through the ports instead of straight to the list.
 */
import type { PageMessages } from "@riziro/desktop";
import type { Workspaces } from ".";
import type { SessionsPorts } from "../ports";

const LONGEST_NAME = 100;

export function registerWorkspaceHandlers(
  messages: PageMessages,
  workspaces: Workspaces,
  ports: SessionsPorts & { deleteWorkspace(id: string): Promise<void> },
): void {
  messages.handle("agent:list-workspaces", () => {
    try {
      // A list that is read-only is shown as it is, since creating the default would have to
      // write.
      if (!workspaces.isReadOnly()) workspaces.ensureDefault();
      return [...workspaces.list()];
    } catch (error) {
      ports.listUnreadable();
      throw error;
    }
  });
  messages.handle("agent:create-workspace", (_, name) => workspaces.create(checkedName(name)));
  // Only these two fields are taken over; whatever else the page sends is ignored.
  messages.handle("agent:update-workspace", (_, id, updates) =>
    workspaces.update(id, {
      ...(updates?.name !== undefined && { name: checkedName(updates.name) }),
      ...(typeof updates?.archived === "boolean" && { archived: updates.archived }),
    }),
  );
  messages.handle("agent:reorder-workspaces", (_, orderedIds) => {
    if (!Array.isArray(orderedIds)) throw new Error("工作区顺序无效");
    return workspaces.reorder(orderedIds);
  });
  messages.handle("agent:delete-workspace", (_, id) => ports.deleteWorkspace(id));
}

/**
 * The name is returned as it came, with any spaces around it. A length of 100 passes, 101 does
 * not.
 */
function checkedName(name: unknown): string {
  if (typeof name !== "string" || name.trim() === "") throw new Error("工作区名称不能为空");
  if (name.length > LONGEST_NAME) throw new Error(`工作区名称不能超过 ${LONGEST_NAME} 个字`);
  return name;
}
