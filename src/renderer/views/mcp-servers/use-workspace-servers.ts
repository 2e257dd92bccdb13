import type { McpConnectionStatus, ShownMcpConfig, WorkspaceGlobalMcpItem } from "@riziro/shared/messages";
import { useCallback } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { useCapabilityData } from "../sharing";
import { splitMcpServers } from "./server-list";

interface WorkspaceServers {
  config: ShownMcpConfig;
  globalItems: WorkspaceGlobalMcpItem[];
  statuses: McpConnectionStatus[];
}

/** The servers of a workspace and what they are doing, and how many there are. */
export function useWorkspaceMcpServers(workspaceSlug: string) {
  const load = useCallback(async (): Promise<WorkspaceServers> => {
    const [config, globalItems, statuses] = await Promise.all([
      desktopAPI.getWorkspaceMcpConfig(workspaceSlug),
      // A damaged global file hides only what is in it.
      desktopAPI.listWorkspaceGlobalMcpServers(workspaceSlug).catch((): WorkspaceGlobalMcpItem[] => []),
      desktopAPI.getMcpConnectionStatus(),
    ]);
    return { config, globalItems, statuses: statuses.filter((one) => one.workspaceSlug === workspaceSlug) };
  }, [workspaceSlug]);
  const data = useCapabilityData("MCP 服务器", load);
  const count = data.value ? splitMcpServers(data.value.config.servers, data.value.globalItems, "").total : undefined;
  return { ...data, count };
}
