/** What a page knows of itself. */
export interface PluginContext {
  plugin: { id: string; name: string; version: string; description?: string; publisher?: string };
  pageId: string;
  /** "tool": nobody sees the page; it is there to run the tools of agents. */
  surface: "tab" | "tool" | "floating";
  /** "zh-CN" */
  locale: string;
  theme: "light" | "dark";
}

/** For which conversation a page was opened, and for what in it. */
export interface PluginPageReference {
  kind: "chat" | "agent";
  sessionId: string;
  messageId?: string;
  /** What the person had selected. */
  selection?: string;
}
