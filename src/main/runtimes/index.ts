export { createClaudeAdapter, type ClaudeAdapter, type ClaudePorts } from "./claude/adapter";
