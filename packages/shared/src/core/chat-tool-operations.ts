/** What a Core calls its operations on Chat tools. */
export const CORE_CHAT_TOOL_OPERATIONS = {
  LIST: "chat_tools_list",
  UPDATE_STATE: "chat_tools_update_state",
  UPDATE_CREDENTIALS: "chat_tools_update_credentials",
  TEST: "chat_tools_test",
} as const;

export type CoreChatToolOperation = (typeof CORE_CHAT_TOOL_OPERATIONS)[keyof typeof CORE_CHAT_TOOL_OPERATIONS];

/** Those that touch a tool's credentials. */
export const CORE_CHAT_TOOL_CREDENTIAL_OPERATIONS: ReadonlySet<CoreChatToolOperation> = new Set([
  CORE_CHAT_TOOL_OPERATIONS.UPDATE_CREDENTIALS,
  CORE_CHAT_TOOL_OPERATIONS.TEST,
]);
