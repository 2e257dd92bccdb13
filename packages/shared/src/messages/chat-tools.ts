import type { CoreResourceScope } from "../core-target/scope";
import { push, request } from "./row";

export const chatToolMessages = {
  "chat-tool:get-all-tools": request().as("composer.tools.list").as("getChatTools"),
  "chat-tool:get-credentials": request<[toolId: string, provider?: string]>().as("getChatToolCredentials"),
  "chat-tool:update-state": request<[toolId: string, state: unknown, scope?: CoreResourceScope | null]>()
    .as("composer.tools.updateState")
    .as("updateChatToolState"),
  "chat-tool:update-credentials":
    request<[toolId: string, credentials: unknown, scope?: CoreResourceScope | null]>().as("updateChatToolCredentials"),
  "chat-tool:test": request<[toolId: string, scope?: CoreResourceScope | null]>().as("testChatTool"),
  "chat-tool:create-custom": request<[meta: unknown]>().as("createCustomChatTool"),
  "chat-tool:delete-custom": request<[toolId: string]>().as("deleteCustomChatTool"),
  "chat-tool:custom-tool-changed": push().as("onCustomToolChanged"),

  "system-prompt:get-config": request().as("getSystemPromptConfig"),
  "system-prompt:create": request<[input: unknown]>().as("createSystemPrompt"),
  "system-prompt:update": request<[id: string, input: unknown]>().as("updateSystemPrompt"),
  "system-prompt:delete": request<[id: string]>().as("deleteSystemPrompt"),
  "system-prompt:update-append-setting": request<[enabled: boolean]>().as("updateAppendSetting"),
  "system-prompt:set-default": request<[id: string]>().as("setDefaultPrompt"),
};
