/** The conversation for which the person has opened the page: its latest messages, as text. */
import type { DesktopWindow } from "@riziro/desktop";
import type { PluginPageReference, PluginTaskContext } from "@riziro/shared/plugins";
import * as z from "zod";
import type { OperationFamily } from "./operation";

type Message = PluginTaskContext["messages"][number];

export interface ContextPorts {
  /**
   * The latest so many of a conversation that the window shows, oldest first, or the one that is named. Undefined when
   * there is no such conversation.
   */
  latestMessages(
    about: Pick<PluginPageReference, "kind" | "sessionId" | "messageId">,
    most: number,
    window: DesktopWindow | undefined,
  ): Promise<Message[] | undefined>;
}

const MOST_MESSAGES = 100;
const MOST_TEXT = 100_000;

export function contextOperations({ latestMessages }: ContextPorts): OperationFamily<"context.read"> {
  return {
    "context.read": {
      permission: "context.read",
      input: z.void(),
      async run(_, { view }) {
        const { reference } = view;
        if (!reference) return null;
        const { kind, sessionId, messageId, selection } = reference;
        const about = {
          kind,
          sessionId,
          ...(messageId && { messageId }),
          ...(selection !== undefined && { selection }),
        };
        // What the person has selected is all that they have shown.
        if (selection !== undefined) return { ...about, messages: [] };
        return { ...about, messages: thatFit((await latestMessages(reference, MOST_MESSAGES, view.window)) ?? []) };
      },
    },
  };
}

/** The end of the conversation. Of a message that is too long its own end stays. */
function thatFit(messages: readonly Message[]): Message[] {
  let room = MOST_TEXT;
  return messages
    .toReversed()
    .flatMap((message) => {
      const text = room > 0 ? message.text.slice(-room) : "";
      room -= text.length;
      return text ? { ...message, text } : [];
    })
    .reverse();
}
