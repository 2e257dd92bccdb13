/*
 * Plays chat steps on a conversation store and reads the outcome back in the shape of Chats. Steps
 * speak of titles and message names while the store works with ids, so perform translates names
 * into ids before each call, and read turns contents back into names. Both share one store and one
 * attachments folder, both taken from the layout of the root.
 */
import { existsSync, mkdirSync, rmSync, writeFileSync } from "node:fs";
import { join } from "node:path";
import { createConversationStore } from "@riziro/storage/conversations";
import { layoutOf } from "@riziro/storage/root";
import type { ConversationMessage } from "@riziro/shared/conversations";
import type { OpenSubject } from "../subject";
import { foundName, fullTextOf } from "../texts";
import type { Chat, Chats, ChatStep } from "./chats";

/** What the model of `chats` says, done with the real store. */
export function openChats(root: string): OpenSubject<Chats, ChatStep> {
  const layout = layoutOf(root);
  const attachmentPath = (localPath: string) => join(layout.attachmentsDir, localPath);
  const store = createConversationStore({
    ...layout,
    // Without the force option rmSync throws when the path is missing, so a request to delete a
    // file that is already gone fails instead of passing unnoticed.
    deleteAttachment: (localPath) => rmSync(attachmentPath(localPath)),
    deleteConversationAttachments: () => {},
  });
  // Titles have to be unique, because the first match wins. For a title that is not listed,
  // reading id throws a TypeError.
  const idOf = (title: string) => store.listConversations(true).find((chat) => chat.title === title)!.id;

  /** Messages are called by their ids, but the store gives edited ones an id of its own. */
  function messageId(chat: string, name: string): string {
    // A message that was said went in with its name as its id, see messageOf, so nothing has to be
    // looked up.
    if (!name.startsWith("edit")) return name;
    const nodes = Object.values(store.getBranchTree(idOf(chat)).nodes);
    // The blank after the name matters: without it edit1 would also match the preview of edit12.
    return nodes.find(({ preview }) => preview.startsWith(`${name} `))!.id;
  }

  function messageOf(name: string) {
    // The first run of digits decides role and time: m7 is from the user at 7, m12 from the
    // assistant at 12. A name without digits gives 0.
    const number = Number(/\d+/.exec(name));
    return { id: name, role: number % 2 ? "user" : "assistant", content: fullTextOf(name), createdAt: number } as const;
  }

  function attach(name: string): ConversationMessage["attachments"] {
    // Only names that end in 0 or 5 get a file: m15 and m20 do, m12 does not.
    if (!/[05]$/.test(name)) return undefined;
    mkdirSync(layout.attachmentsDir, { recursive: true });
    // This runs while the arguments of appendBranchTail are being built, so the file is there
    // before the message that points to it. If the append then fails, the file stays behind, and
    // read does not mind, as it looks only from messages to files.
    writeFileSync(attachmentPath(name), name);
    return [{ id: name, filename: name, mediaType: "text/plain", localPath: name, size: name.length }];
  }

  function perform(step: ChatStep): unknown {
    const { chat } = step;
    switch (step.kind) {
      case "create":
        return store.createConversation(chat);
      case "remove":
        return store.deleteConversation(idOf(chat));
      case "say": {
        const parentId = step.under === undefined ? undefined : messageId(chat, step.under);
        return store.appendBranchTail(idOf(chat), {
          ...messageOf(step.name),
          parentId,
          attachments: attach(step.name),
        });
      }
      case "edit": {
        const anchorId = messageId(chat, step.anchor);
        const anchor = store.getConversationMessages(idOf(chat)).find(({ id }) => id === anchorId)!;
        // The new version takes over the attachments of the old one, so both messages point to the
        // same file.
        const { role, attachments } = anchor;
        return store.forkBranchAt(idOf(chat), anchorId, { role, content: fullTextOf(step.name), attachments });
      }
      case "choose":
        return store.setActivePath(
          idOf(chat),
          step.branch.map((name) => messageId(chat, name)),
        );
      case "delete":
        return store.deleteMessageFromTree(idOf(chat), messageId(chat, step.name));
    }
  }

  function read(): Chats {
    return Object.fromEntries(store.listConversations(true).map(({ id, title }) => [title, readChat(id)]));
  }

  function readChat(id: string): Chat {
    // The 5 has to match the slice(-5) below, or the comparison fails for longer branches.
    const recent = store.getRecentMessages(id, 5);
    const all = store.getConversationMessages(id);
    const names = new Map(all.map((message) => [message.id, foundName(message.content)]));
    const messages = all.map(({ id, parentId, attachments = [] }) => {
      // A message without attachments counts as whole. A lost file changes the message's key, so
      // the state no longer equals one that has the plain name.
      const isWhole = attachments.every(({ localPath }) => existsSync(attachmentPath(localPath)));
      return [`${names.get(id)}${isWhole ? "" : " without its file"}`, parentId && names.get(parentId)];
    });
    const shown = store.getConversationBranch(id).map(({ content }) => foundName(content));
    // For a branch of eight messages, recent has to hold the last five in order and a total of 8.
    // Otherwise a sentence takes the place of the branch.
    const isSame = recent.messages.map(({ content }) => foundName(content)).join() === shown.slice(-5).join();
    return {
      messages: Object.fromEntries(messages),
      shown: isSame && recent.total === shown.length ? shown : ["what is shown first differs from the branch"],
    };
  }

  return { perform, read };
}
