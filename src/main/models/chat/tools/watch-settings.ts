import type { PageMessages } from "@riziro/desktop";
import { watchFile } from "@riziro/storage/files";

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
