import type { PageMessages } from "@riziro/desktop";
import type { ChatTools } from ".";

export function registerToolHandlers(messages: PageMessages, tools: ChatTools): void {
  const changed = () => messages.sendToAll("chat-tool:custom-tool-changed");
  messages.handle("chat-tool:get-all-tools", () => tools.list());
  messages.handle("chat-tool:get-credentials", (_, toolId, provider) => tools.describeCredentials(toolId, provider));
  messages.handle("chat-tool:update-state", (_, toolId, state) => {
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
