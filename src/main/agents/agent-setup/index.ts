/** The faces of what shapes an agent, for the ports of other features. */
export type { Presets } from "./presets/interface";
export type * from "./prompts/interface";
export type { ToolServer, ToolServerTurn } from "./tool-servers";
