import { preload } from "@riziro/agent-core/preload";

export type ClaudeLibrary = typeof import("@anthropic-ai/claude-agent-sdk/core");

/** Not at start: it takes a fifth of a second, and many people never choose this runtime. The relay needs undici. */
export async function loadLibrary(): Promise<ClaudeLibrary> {
  await Promise.all([preload("@anthropic-ai/claude-agent-sdk/core"), preload("undici")]);
  return import("@anthropic-ai/claude-agent-sdk/core");
}
