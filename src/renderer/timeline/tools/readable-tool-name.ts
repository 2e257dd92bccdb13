/** Some servers have names that only models read. Their tool's name says enough. */
export const readableToolName = (toolName: string): string =>
  toolName.replace(/^mcp__(?:unnamed_[0-9a-f]{6}|plugin-[0-9a-f]{16}|(.+?))__/, (_, server?: string) =>
    server ? `${server} / ` : "",
  );
