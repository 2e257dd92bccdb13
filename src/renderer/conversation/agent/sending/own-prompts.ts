import { isTaskEnd, promptTextOf, type SDKMessage } from "@riziro/shared/agent-messages";
import { resolveMessageAuthorForDisplay } from "@riziro/shared/provenance";
import type { AgentMessage } from "@riziro/shared/waiting-messages";
import { wholeTextsOf } from "../../../state/agents";
import { newMessage } from "./agent-message";

/** What other agents, programs and the host have said must never be said again in the person's name. */
const foreignAuthors = ["agent", "system", "external"];

export const isOwnPrompt = (message: SDKMessage): boolean =>
  promptTextOf(message) !== undefined &&
  !foreignAuthors.includes(resolveMessageAuthorForDisplay(message._provenance).type);

/** What the newest turn answers: a prompt, the end of a background task, or a round of a goal. */
export const lastCause = (messages: readonly SDKMessage[]): SDKMessage | undefined =>
  messages.findLast((message) => isTaskEnd(message) || promptTextOf(message) !== undefined || message._goalIteration);

export const wholePromptOf = async (sessionId: string, message: SDKMessage): Promise<string> =>
  promptTextOf(await wholeTextsOf(sessionId, message)) ?? "";

/** The prompt once more, maybe in other words: with all that the agent was told beside what the person sees. */
export async function promptAgain(sessionId: string, message: SDKMessage, words?: string): Promise<AgentMessage> {
  const whole = await wholeTextsOf(sessionId, message);
  const before = promptTextOf(whole) ?? "";
  const shownText = words ?? before;
  const { _promptText: told } = whole;
  if (told === undefined) return newMessage(shownText);
  const change = `用户后来改写了这条消息，以改写后的为准：\n${shownText}`;
  return { ...newMessage(shownText.trim() === before.trim() ? told : `${told}\n\n${change}`), shownText };
}
