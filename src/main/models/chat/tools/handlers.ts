/*
 * Connects the pages' messages about chat tools to a `ChatTools` object, and reports edits made to
 * the settings file. Handlers that change something call the tools first and then send one shared
 * event to the windows, so a change that throws announces nothing. A change in the watched file
 * sends the same event. It carries no data, so a page learns the new state by asking again.
 */
import type { PageMessages } from "@riziro/desktop";
import { watchFile } from "@riziro/storage/files";
import type { ChatTools } from ".";

export function registerToolHandlers(messages: PageMessages, tools: ChatTools): void {
  const changed = () => messages.sendToAll("chat-tool:custom-tool-changed");
  messages.handle("chat-tool:get-all-tools", () => tools.list());
  messages.handle("chat-tool:get-credentials", (_, toolId, provider) => tools.describeCredentials(toolId, provider));
  messages.handle("chat-tool:update-state", (_, toolId, state) => {
    // Anything but a literal true switches the tool off, a missing state included.
    tools.setEnabled(toolId, state?.enabled === true);
    changed();
  });
  messages.handle("chat-tool:update-credentials", (_, toolId, credentials) => {
    tools.saveCredentials(toolId, credentials);
    changed();
  });
  messages.handle("chat-tool:test", (_, toolId) => tools.test(toolId));
  messages.handle("chat-tool:create-custom", (_, meta) => {
    tools.create(meta);
    changed();
  });
  messages.handle("chat-tool:delete-custom", (_, toolId) => {
    tools.remove(toolId);
    changed();
  });
}

/** Tells every window when somebody has edited the file of tools by hand. Returns the way to end that. */
export function watchToolSettings(path: string, messages: Pick<PageMessages, "sendToAll">): () => void {
  const end = watchFile(path, {
    changed() {
      messages.sendToAll("chat-tool:custom-tool-changed");
      console.info("[Chat 工具监听] 配置变更，已通知渲染进程");
    },
    failed: (error) => console.error("[Chat 工具监听] 运行时错误，关闭监听:", error),
  });
  console.info("[Chat 工具监听] 已启动");
  return end;
}
