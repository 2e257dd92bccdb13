import type { SDKMessage, SDKSystemMessage } from "./sdk-message";

/** The notice that a background task has ended. The agent answers it as it would a prompt, and it can begin a turn. */
export const isTaskEnd = (message: SDKMessage): message is SDKSystemMessage & { task_id: string } =>
  message.type === "system" && message.subtype === "task_trigger" && message.task_id !== undefined;
