import type { ConversationMessage } from "@riziro/shared/messages";
import { shownTextOf } from "@riziro/shared/plain-text";
import { draftInWords } from "@riziro/shared/quotes";
import { stripContextBlocks } from "@riziro/shared/sessions";

const LENGTH = 200;

export type Previewed = Pick<ConversationMessage, "role" | "content" | "error"> & {
  attachments?: readonly { filename: string }[];
};

/** What was said, without the files that a question quotes. */
export const spokenText = ({ role, content }: Previewed) => (role === "user" ? stripContextBlocks(content) : content);

/** The beginning of a message as one line of plain text. One without words is known by its files or its failure. */
export function messagePreview(message: Previewed): string {
  const begin = draftInWords(spokenText(message).slice(0, 2 * LENGTH));
  const words = shownTextOf(begin, message.role === "user")
    .replace(/\s+/g, " ")
    .trim()
    .slice(0, LENGTH)
    .replace(/[\ud800-\udbff]$/, "");
  const files = message.attachments?.map(({ filename }) => filename).join("、");
  return words || files || (typeof message.error === "string" ? message.error : "");
}
