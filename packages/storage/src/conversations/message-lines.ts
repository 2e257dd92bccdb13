/*
 * Turns the lines of one conversation's log into messages and back, with the conversation as owner
 * in each call to the codec. A line is tried as it stands first; if that fails and it has no
 * `parentId`, it is tried again with the given parent. Callers that pass on the id of each message
 * read thus get a chain.
 */
import type { ConversationMessage } from "@riziro/shared/conversations";
import type { PayloadCodec } from "../blobs";
import { storedForm } from "./placed-message";

/** The messages of one conversation as lines of its log. */
export interface MessageLines {
  /** `previousId` becomes the parent when the line is from before there were branches. */
  parse(line: Buffer, previousId: string | null): { message?: ConversationMessage; isLegacy: boolean };
  /** Throws when this is no message. */
  serialize(message: ConversationMessage): string;
}

export function createMessageLines(codec: PayloadCodec<ConversationMessage>, conversationId: string): MessageLines {
  const owner = { kind: "chat", id: conversationId } as const;

  function parseStored(line: string): ConversationMessage | undefined {
    const { message } = codec.parseStored(owner, line);
    return message?.id ? message : undefined;
  }

  return {
    parse(line, previousId) {
      const text = line.toString("utf8");
      const message = parseStored(text);
      if (message) return { message, isLegacy: false };
      const withoutParent = parseObject(text);
      // A line that has the key, even with null, is not from before branches, so no parent is made
      // up for it.
      if (!withoutParent || "parentId" in withoutParent) return { isLegacy: false };
      const completed = parseStored(JSON.stringify({ ...withoutParent, parentId: previousId }));
      return { message: completed, isLegacy: completed !== undefined };
    },
    serialize: (message) => codec.serialize(owner, storedForm(message)),
  };
}

function parseObject(text: string): object | undefined {
  try {
    const value: unknown = JSON.parse(text);
    return typeof value === "object" && value !== null ? value : undefined;
  } catch {
    // Text that is no JSON becomes an ordinary answer, so one broken line does not stop the
    // reading.
    return undefined;
  }
}
