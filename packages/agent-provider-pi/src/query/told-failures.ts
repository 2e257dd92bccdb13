/**
 * From a failure's words the library reads whether it asks again, or compacts the conversation, and it takes many of a
 * service's words for others. So it hears one of three sentences, and the reply keeps what has really happened.
 */
import type { AssistantMessage } from "@earendil-works/pi-ai";
import { describeFailure, isRetryableProviderError } from "@riziro/agent-core/errors";

const TOO_LONG = "prompt is too long";
const PASSING = "overloaded";
const LASTING = "refused";

/** `said` is what has really happened. */
export function tellFailure(reply: AssistantMessage, said: string): void {
  const isTooLong = describeFailure(said).code === "prompt_too_long";
  reply.errorMessage = isTooLong ? TOO_LONG : isRetryableProviderError(said) ? PASSING : LASTING;
  // The library keeps fields that it does not know, and sends them nowhere.
  Object.assign(reply, { failure: said });
}

/** Replies of earlier versions have it where the library has. */
export const failureIn = (reply: AssistantMessage): string | undefined =>
  (reply as { failure?: string }).failure ?? reply.errorMessage;

export const isTooLong = ({ errorMessage }: AssistantMessage): boolean => errorMessage === TOO_LONG;
