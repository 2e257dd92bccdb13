import type { TurnToPrompt } from "./interface";

/** A greeting, thanks, or the question who is there, and nothing else. */
const smallTalk =
  /^(?:(?:你好|您好|哈喽|嗨|在吗|在不在|早|早安|早上好|上午好|中午好|下午好|晚上好|晚安|谢谢你?|多谢|再见|你是谁|hi|hello|hey|thanks|thank you|good (?:morning|afternoon|evening))[啊呀呢哦]?[\s,，.。!！?？~～]*){1,3}$/i;

export const isSmallTalk = (message: string) => message.length <= 60 && smallTalk.test(message.trim());

/** Whether a turn needs neither the whole prompt nor Riziro's tools, provided that nothing was said before it. */
export function mayBeLight({
  policy,
  initiator,
  message,
  additionalDirectories,
  attachedFiles,
  mentionedSkills,
  mentionedMcpServers,
  mentionedSessionIds,
}: TurnToPrompt): boolean {
  const mentioned = [mentionedSkills, mentionedMcpServers, mentionedSessionIds];
  const brought = [additionalDirectories, attachedFiles, policy.preset.promptSections, ...mentioned];
  return (
    initiator === "user" &&
    policy.permissionMode !== "plan" &&
    !brought.some((list) => list?.length) &&
    isSmallTalk(message)
  );
}
