import type { ConversationMessage } from "@riziro/shared/messages";
import { keepEditedMessage, readEditedMessage } from "../../../state/drafts/edited-messages";
import { conversationKeeper, createAttachmentTray, entryOf, type AttachmentTray } from "../../../attachments";

/** A question's changes outlive their form, which leaves the page with its tab or when it is scrolled far away. */
interface UnsentEdit {
  readonly messageId: string;
  readonly tray: AttachmentTray;
  text(): string;
  /** What the person had made of it in another window, or before another question. */
  readonly found: Promise<void>;
  setText(text: string): void;
  /** Sent or given up, unless the text `stays`. Files that no stored message has come to name are deleted. */
  end(stays?: boolean): void;
}

const edits = new Map<string, UnsentEdit>();

/** A conversation has one at a time. */
export function unsentEditOf(conversationId: string, message: ConversationMessage): UnsentEdit {
  const earlier = edits.get(conversationId);
  if (earlier?.messageId === message.id) return earlier;
  earlier?.end(true);

  const tray = createAttachmentTray(conversationKeeper(conversationId), (message.attachments ?? []).map(entryOf));
  let text = message.content;
  const edit: UnsentEdit = {
    messageId: message.id,
    tray,
    text: () => text,
    found: readEditedMessage(conversationId, message.id).then((kept) => {
      if (text === message.content) text = kept ?? text;
    }),
    setText(written) {
      text = written;
      keepEditedMessage(conversationId, message.id, text);
    },
    end(stays = false) {
      if (!stays) keepEditedMessage(conversationId, message.id);
      if (edits.get(conversationId) === edit) edits.delete(conversationId);
      for (const { key } of tray.entries()) tray.remove(key);
    },
  };
  edits.set(conversationId, edit);
  return edit;
}
