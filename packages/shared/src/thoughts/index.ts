/** Where nobody parts a model's thoughts from its answer, they stand in its text between tags. */
import { textsIn } from "../texts-in";

export { createThoughtReader } from "./arriving";

export interface WrittenPart {
  type: "text" | "thinking";
  text: string;
}

const code = /^ *(?<fence>`{3,}|~{3,})[^]*?(?:\n *\k<fence>[`~]*[ \t]*$|(?![^]))/;
const thoughts = /^<(?<tag>think|thinking)>(?<thought>[^]*?)(?<closing><\/\k<tag>>|(?![^]))/;
const pieces = new RegExp(`${code.source}|${thoughts.source}`, "gim");

/** Where a service has taken the opening tag for its own, only the closing one tells what the text before it was. */
const unopened = /^(?:(?!<think|```)[^])*?(?=<\/think>[ \t]*(?:\n|$))/i;

/**
 * Some models write their thoughts into the reply, between tags that begin a line; in a block of code they are code. A
 * passage that is not closed counts as a thought only while it may still be.
 */
export function splitThoughts(text: string, isStreaming = false): WrittenPart[] {
  const [early] = /<\/think>/i.test(text) ? (unopened.exec(text) ?? []) : [];
  if (early !== undefined) {
    const answer = text.slice(early.length + "</think>".length);
    return [{ type: "thinking", text: early }, ...splitThoughts(answer, isStreaming)];
  }
  const parts: WrittenPart[] = [];
  let position = 0;
  for (const { index, 0: passage, groups } of (text ?? "").matchAll(pieces)) {
    const { fence, thought = "", closing } = groups!;
    if (fence) continue;
    if (!closing && !isStreaming) break;
    parts.push({ type: "text", text: text.slice(position, index) }, { type: "thinking", text: thought });
    position = index + passage.length;
  }
  return [...parts, { type: "text", text: position > 0 ? text.slice(position) : text }];
}

/** What a short answer says. Its thoughts may have used up all the room that it had. */
export const shortAnswerIn = (text: string): string =>
  textsIn(splitThoughts(text.replace(/<\/think>/gi, "$&\n"), true))
    .join("")
    .trim();
