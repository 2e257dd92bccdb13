import type { ConversationMessage } from "@riziro/shared/messages";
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
  const words = draftInWords(spokenText(message).slice(0, 2 * LENGTH))
    .slice(0, LENGTH)
    .replace(/[\ud800-\udbff]$/, "")
    .replace(/^ *(?:```.*|[-|: ]{3,}$|(?:#{1,6}|>|[-*+]) )/gm, "")
    .replace(/!?\[([^\]]*)\]\([^)]*\)/g, "$1")
    .replace(/\*\*|~~|`/g, "")
    .replace(/\s+/g, " ")
    .trim();
  const files = message.attachments?.map(({ filename }) => filename).join("、");
  return words || files || (typeof message.error === "string" ? message.error : "");
}
