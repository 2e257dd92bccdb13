export { GlobalMcpServers, useGlobalMcpServers } from "./global-servers";
export { useWorkspaceMcpServers } from "./use-workspace-servers";
export { WorkspaceMcpServers } from "./workspace-servers";
