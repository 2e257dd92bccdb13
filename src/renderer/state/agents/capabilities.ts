/** Which servers and Skills the agents of the current workspace have, and the news of them. */
import type { WorkspaceCapabilities } from "@riziro/shared/messages";
import { atom } from "jotai";
import { desktopAPI } from "../../lib/desktop-api";
import { followHost } from "../../lib/follow-host";
import { toast } from "../../lib/toast";
import { ownerAtom, type Store } from "../core-target/core-target-atoms";
import { activeMainViewAtom } from "../main-view/main-view";
import { diffWorkspaceCapabilities, type CapabilityChange } from "../rules/capability-changes";
import { isMainWindowAtom } from "../window/window-atoms";
import { agentWorkspacesAtom, currentWorkspaceIdAtom } from "./workspaces";

/** Undefined until they have been read. */
export const capabilitiesAtom = atom<WorkspaceCapabilities | undefined>(undefined);

/**
 * Undefined while the current id is not in the list, for instance before the workspaces have been
 * read. Nothing is followed until then.
 */
const currentSlugAtom = atom(
  (get) => get(agentWorkspacesAtom).find(({ id }) => id === get(currentWorkspaceIdAtom))?.slug,
);
/** A Core's workspaces can be called like those of this desktop. */
const followedAtom = atom((get) => JSON.stringify([get(ownerAtom), get(currentSlugAtom)]));

const labels: Record<CapabilityChange["type"], string> = {
  mcp_added: "工作区有了新的 MCP 服务器",
  mcp_removed: "MCP 服务器已移除",
  mcp_enabled: "MCP 服务器已启用",
  mcp_disabled: "MCP 服务器已停用",
  skill_added: "工作区有了新的 Skill",
  skill_removed: "Skill 已移除",
  skill_enabled: "Skill 已启用",
  skill_disabled: "Skill 已停用",
};
/**
 * Three changes still get a notice each; from the fourth on, one summary stands for them all.
 */
const mostSingleNotices = 3;

function notifyWorkspaceConfigChanges(changes: readonly CapabilityChange[]): void {
  if (changes.length > mostSingleNotices) {
    const countOf = (kind: "mcp" | "skill") => changes.filter(({ type }) => type.startsWith(kind)).length;
    // A count of 0 stays in the list as 0 and is filtered out below. Three servers and one Skill
    // give "3 个 MCP 服务器、1 个 Skill", four Skills alone just "4 个 Skill".
    const parts = [
      countOf("mcp") && `${countOf("mcp")} 个 MCP 服务器`,
      countOf("skill") && `${countOf("skill")} 个 Skill`,
    ];
    toast.info(`工作区配置已更新：${parts.filter(Boolean).join("、")}`);
    return;
  }
  for (const { type, name } of changes) {
    // What is added or enabled is told as a success, what is removed or disabled as plain
    // information.
    toast[/_(added|enabled)$/.test(type) ? "success" : "info"](`${labels[type]}: ${name}`);
  }
}

/**
 * Follows one workspace at a time and starts over when the Core or the slug changes. The function
 * it returns ends both the watching and the current subscription.
 */
export function followCapabilities(store: Store): () => void {
  let release = () => {};

  function take(after: WorkspaceCapabilities): void {
    // Has to be read before the new value is stored, or the comparison below would find no
    // difference.
    const before = store.get(capabilitiesAtom);
    store.set(capabilitiesAtom, after);
    // Who looks at the list sees what they have just changed there.
    const isSeen = store.get(activeMainViewAtom) === "agent-skills" || !store.get(isMainWindowAtom);
    // The first reading after a switch has nothing before it, so it is stored without any notice.
    if (before && !isSeen) notifyWorkspaceConfigChanges(diffWorkspaceCapabilities(before, after));
  }
  function follow(): void {
    release();
    // Forgets the previous workspace's list. Otherwise the next reading would be compared with it,
    // and the differences between two workspaces would be told as news.
    store.set(capabilitiesAtom, undefined);
    const slug = store.get(currentSlugAtom);
    release = slug
      ? followHost({
          name: "工作区能力",
          isOfSession: true,
          load: () => desktopAPI.getWorkspaceCapabilities(slug),
          subscribe: (_, reload) => desktopAPI.onCapabilitiesChanged(reload),
          take,
        })
      : () => {};
  }

  // The followed atom holds a string, so an edit to the workspace list that leaves owner and slug
  // alone does not start the following anew. Subscribing does not call the function, hence the
  // first call below.
  const unsubscribe = store.sub(followedAtom, follow);
  follow();
  return () => {
    unsubscribe();
    // Reads the variable only now, so it ends the latest subscription and not the one from the
    // start.
    release();
  };
}
