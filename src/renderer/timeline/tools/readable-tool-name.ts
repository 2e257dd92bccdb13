/** Of a server whose name no model can write, only the host knows it. Its tool's name says enough. */
export const readableToolName = (toolName: string): string =>
  toolName.replace(/^mcp__(?:unnamed_[0-9a-f]{6}|(.+?))__/, (_, server?: string) => (server ? `${server} / ` : ""));
