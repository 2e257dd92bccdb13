import type { SDKMessage, SDKTokenUsage } from "./sdk-message";

/** What was used since the last message that tells of it. A turn ends with one, also when it is cut short. */
export const usageToldBy = (message: SDKMessage): SDKTokenUsage | undefined =>
  message.type === "result" ? message.usage : message._usage;
