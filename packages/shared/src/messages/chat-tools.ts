import type { CoreResourceScope } from "../core-target";
import { push, request } from "./row";
import type { ChatToolInfo, ChatToolMeta, SystemPrompt, SystemPromptConfig } from "./types/chat-tool";

/** Tools and system prompts of Chat mode. */
export const chatToolMessages = {
  "chat-tool:get-all-tools": request<[], ChatToolInfo[]>()
    .servedByCore("chat-tool", "chat_tools_list", { scopeAt: 0 })
    .as("getChatTools"),
  "chat-tool:get-credentials": request<[toolId: string, provider?: string], Record<string, string>>().as(
    "getChatToolCredentials",
  ),
  "chat-tool:update-state": request<[toolId: string, state: { enabled: boolean }, scope?: CoreResourceScope | null]>()
    .servedByCore("chat-tool", "chat_tools_update_state", { scopeAt: 2, needs: "chat.tools.configure.v1" })
    .as("updateChatToolState")
    .changing("chat-tool:get-all-tools"),
  "chat-tool:update-credentials": request<
    [toolId: string, credentials: Record<string, string>, scope?: CoreResourceScope | null]
  >()
    .servedByCore("chat-tool", "chat_tools_update_credentials", { scopeAt: 2, needs: "chat.tools.credentials.v1" })
    .as("updateChatToolCredentials")
    .changing("chat-tool:get-credentials", "chat-tool:get-all-tools"),
  "chat-tool:test": request<[toolId: string, scope?: CoreResourceScope | null], { success: boolean; message: string }>()
    .servedByCore("chat-tool", "chat_tools_test", { scopeAt: 1, needs: "chat.tools.credentials.v1" })
    .as("testChatTool"),
  "chat-tool:create-custom": request<[meta: ChatToolMeta]>()
    .as("createCustomChatTool")
    .changing("chat-tool:get-all-tools"),
  "chat-tool:delete-custom": request<[toolId: string]>().as("deleteCustomChatTool").changing("chat-tool:get-all-tools"),
  "chat-tool:custom-tool-changed": push().servedByCore("session").as("onCustomToolChanged"),

  "system-prompt:get-config": request<[], SystemPromptConfig>().as("getSystemPromptConfig"),
  "system-prompt:create": request<[input: { name: string; content: string }], SystemPrompt>().as("createSystemPrompt"),
  "system-prompt:update": request<[id: string, input: { name?: string; content?: string }], SystemPrompt>().as(
    "updateSystemPrompt",
  ),
  "system-prompt:delete": request<[id: string], void>().as("deleteSystemPrompt"),
  "system-prompt:update-append-setting": request<[enabled: boolean]>().as("updateAppendSetting"),
  "system-prompt:set-default": request<[id: string]>().as("setDefaultPrompt"),
};
