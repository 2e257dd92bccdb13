import { callableName } from "@riziro/agent-core/foreign-tools";
import { isReservedMcpName } from "@riziro/shared/mcp-servers";

const LONGEST_SERVER = 24;
/** Providers take 64 characters for `mcp__<server>__<tool>`. */
const LONGEST_NAME = 64 - "mcp____".length;

/** A server with one of the product's own names gets another, so that nobody takes its tools for ours. */
export const callableServerName = (name: string): string =>
  callableName(isReservedMcpName(name) ? `user-${name}` : name, LONGEST_SERVER);

export const callableToolName = (server: string, name: string): string =>
  callableName(name, LONGEST_NAME - callableServerName(server).length);
