import { isTaskEnd, promptTextOf, type SDKMessage } from "@riziro/shared/agent-messages";
import { resolveMessageAuthorForDisplay } from "@riziro/shared/provenance";
import { wholeMessageOf } from "../../../state/agents";

/** What other agents, programs and the host have said must never be said again in the person's name. */
const foreignAuthors = ["agent", "system", "external"];

export const isOwnPrompt = (message: SDKMessage): boolean =>
  promptTextOf(message) !== undefined &&
  !foreignAuthors.includes(resolveMessageAuthorForDisplay(message._provenance).type);

/** What the newest turn answers: a prompt, the end of a background task, or a round of a goal. */
export const lastCause = (messages: readonly SDKMessage[]): SDKMessage | undefined =>
  messages.findLast((message) => isTaskEnd(message) || promptTextOf(message) !== undefined || message._goalIteration);

/** Of a long prompt a page holds only the beginning, and that must never be sent in its place. */
export async function wholePromptOf(sessionId: string, message: SDKMessage): Promise<string> {
  const whole = message._riziroBlobs?.length ? await wholeMessageOf(sessionId, message) : message;
  if (whole._riziroBlobs?.length) throw new Error("这条消息的原文不可用");
  return promptTextOf(whole) ?? "";
}
