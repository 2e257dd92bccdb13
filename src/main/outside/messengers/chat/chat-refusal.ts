/** Ends what a chat has asked for, in words for whoever wrote there. */
export class ChatRefusal extends Error {}

export const NO_CHANNEL = "请先在 Riziro 设置中选择 Agent 渠道。";
