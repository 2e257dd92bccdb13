/** What the model is told of a call that the person has refused. A page knows such a call by it. */
export const REFUSED_BY_PERSON = "用户拒绝了此操作。不要换一种方式去做同一件事；请改用别的方案，或询问用户";

/** The call is not refused: the agent shall make it again when it has read its folder's instructions. */
export const HELD_FOR_INSTRUCTIONS =
  "Riziro 正在为该项目子目录激活受信任的 AGENTS.md / legacy CLAUDE.md 指令；请在下一轮收到指令后重试此工具调用。";
