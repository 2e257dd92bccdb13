export type ClaudeLibrary = typeof import("@anthropic-ai/claude-agent-sdk/core");

/** Not at start: it takes a fifth of a second, and many people never choose this runtime. */
export const loadLibrary = (): Promise<ClaudeLibrary> => import("@anthropic-ai/claude-agent-sdk/core");
