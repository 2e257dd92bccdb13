/**
 * The Claude runtime: a program for each query. It loads nothing of the folder in which it works, and gets no channel's
 * key: it speaks with its provider through a relay that adds it.
 */
export { createClaudeAdapter, type ClaudeAdapter, type ClaudePorts } from "./claude/adapter";
