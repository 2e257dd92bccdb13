/**
 * For a summary the library sends the whole conversation as one text. Who goes on with a model of a smaller window would get
 * none, and the session could never go on. So it is summarised part by part, each with the summary of those before it.
 */
import type { AssistantMessage, TranscriptContext, UserMessage } from "@earendil-works/pi-ai";
import { textsIn } from "@riziro/shared";
import { isTooLong } from "./told-failures";

/** Around the conversation stand the library's own marks, and behind it what it asks for. */
const REQUEST = /^(<conversation>\n|# Conversation\n)([^]*)(\n<\/conversation>\n\n|\n\n# Instructions\n)([^]*)$/;
/** In characters. What is refused at this length is not refused for its length. */
const SHORTEST_PART = 2_000;
/** Hardly any text has more in a token. */
const MOST_IN_A_TOKEN = 4;

type Ask = (context: TranscriptContext) => Promise<AssistantMessage>;

/** Undefined for a request that wants no summary. */
export function summaryInParts(
  context: TranscriptContext,
  contextWindow: number,
): ((ask: Ask) => Promise<AssistantMessage>) | undefined {
  const { messages } = context;
  const question = messages.at(-1);
  if (question?.role !== "user") return undefined;
  const [, begin, conversation = "", end = "", wish = ""] = REQUEST.exec(textsIn(question.content).join("")) ?? [];
  if (!begin) return undefined;

  function contextOf(part: string, earlier: string): TranscriptContext {
    const before = earlier && `<summary-so-far>\n${earlier}\n</summary-so-far>\n\n${GO_ON}\n\n`;
    const text = begin + part + end + before + wish;
    const asked: UserMessage = { role: "user", content: text, timestamp: Date.now() };
    return { ...context, messages: [...messages.slice(0, -1), asked] };
  }

  return async (ask) => {
    let rest = conversation;
    let earlier = "";
    let longest = contextWindow * MOST_IN_A_TOKEN;
    for (;;) {
      const part = beginningOf(rest, longest);
      const reply = await ask(contextOf(part, earlier));
      if (isTooLong(reply) && part.length > SHORTEST_PART) {
        longest = Math.floor(part.length / 2);
        continue;
      }
      rest = rest.slice(part.length);
      if (!rest || reply.stopReason !== "stop") return reply;
      earlier = textsIn(reply.content).join("\n");
    }
  };
}

const GO_ON =
  "The conversation above continues an earlier part, which <summary-so-far> summarises. Write one summary of both: keep all that still matters of the earlier part.";

/** Ends with a line where one ends near. */
function beginningOf(text: string, longest: number): string {
  if (text.length <= longest) return text;
  const line = text.lastIndexOf("\n", longest) + 1;
  return text.slice(0, line > longest / 2 ? line : longest);
}
