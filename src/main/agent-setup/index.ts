/** The faces of what shapes an agent, for the ports of other features. */
export type { Presets } from "./presets/face";
export type * from "./prompts/face";
export type { Skills } from "./skills/face";
export type { ToolServers, ToolServerTurn } from "./tool-servers";
