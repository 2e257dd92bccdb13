import { isTaskEnd, promptTextOf, type SDKMessage } from "@riziro/shared/agent-messages";
import { resolveMessageAuthorForDisplay } from "@riziro/shared/provenance";

/** What other agents, programs and the host have said must never be said again in the person's name. */
const foreignAuthors = ["agent", "system", "external"];

export const isOwnPrompt = (message: SDKMessage): boolean =>
  promptTextOf(message) !== undefined &&
  !foreignAuthors.includes(resolveMessageAuthorForDisplay(message._provenance).type);

/** What the newest turn answers: a prompt, the end of a background task, or a round of a goal. */
export const lastCause = (messages: readonly SDKMessage[]): SDKMessage | undefined =>
  messages.findLast((message) => isTaskEnd(message) || promptTextOf(message) !== undefined || message._goalIteration);
