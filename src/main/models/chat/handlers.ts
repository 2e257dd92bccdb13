/*
 * Answers what a page asks about conversations: it checks the input, lets the store or the chat
 * service do the work, and tells the windows what has changed. Changes to a conversation's
 * metadata mostly pass through `tidy`, which stores first and announces afterwards. Requests that
 * alter the message tree or delete a conversation first wait for the running reply to stop.
 * Windows that send a question or ask to follow a reply are entered in one shared audience for
 * that conversation.
 */
import type { PageMessages } from "@riziro/desktop";
import { checkedTitle, DEFAULT_CONVERSATION_TITLE } from "@riziro/shared/conversations";
import { provisionalTitle } from "@riziro/shared/titles";
import type { ConversationStore } from "@riziro/storage/conversations";
import type { ConversationMeta } from "@riziro/shared/conversations";
import type { ConversationChange } from "@riziro/shared/messages";
import { conversationMarkdown } from "@riziro/shared/transcripts";
import type { SaveMarkdown } from "../../workplace/sessions";
import type { Attachments } from "../attachments";
import { createReplyAudience, type ReplyFollower } from "./reply-audience";
import { checkedEdit, checkedSendRequest } from "./inputs";
import type { ChatService } from "./service";
import type { ConversationTitles } from "./service/titles";

interface ModelChoice {
  channelId: string;
  modelId: string;
}
/**
 * To leave the choice alone, a route must return the very object it was given. The send handler
 * compares by identity, so an equal copy counts as another model.
 */
export type RouteModel = (conversationId: string, chosen: ModelChoice) => ModelChoice;

interface ChatHandlerPorts {
  conversations: ConversationStore;
  attachments: Pick<Attachments, "checked">;
  service: ChatService;
  titles: ConversationTitles;
  listChanged(change: ConversationChange): void;
  listUnreadable(): void;
  replyTold: ReplyFollower;
  routeModel: RouteModel;
  saveMarkdown: SaveMarkdown;
}

/** So many messages leave the host at once. A page that wants older ones asks for those before its first. */
const MAX_PAGE_LENGTH = 2000;

export function registerChatHandlers(messages: PageMessages, ports: ChatHandlerPorts): void {
  const { conversations, service, titles, listChanged, listUnreadable } = ports;
  const audience = createReplyAudience(messages, ports.replyTold);

  // Turns an unknown ID into an error that the page can show. Handlers also use the `id` of the
  // result, so the check cannot be skipped.
  function existing(id: string): ConversationMeta {
    const conversation = conversations.getConversationMeta(id);
    if (!conversation) throw new Error(`对话不存在: ${id}`);
    return conversation;
  }

  // `change` receives the conversation as it is now, which lets the toggles flip the stored value
  // instead of one that a page believes in. If storing throws, nothing is announced.
  function tidy(id: string, change: (conversation: ConversationMeta) => Partial<ConversationMeta>): ConversationMeta {
    const changed = conversations.updateConversationMeta(id, change(existing(id)));
    listChanged({ conversation: changed });
    return changed;
  }

  const attachmentsOf = (id: string, input: unknown) =>
    ports.attachments.checked(id, input, (localPath) => conversations.namesAttachment(id, localPath));

  // `null` from the titles means that nothing was renamed, so the windows hear nothing and the
  // page gets the `null`.
  function listed(changed: ConversationMeta | null): ConversationMeta | null {
    if (changed) listChanged({ conversation: changed });
    return changed;
  }

  messages.handle("chat:list-conversations", (_, includeArchived) => {
    try {
      return conversations.listConversations(includeArchived === true);
    } catch (error) {
      // The windows are told in addition to the error, which still reaches the page that asked.
      listUnreadable();
      throw error;
    }
  });
  messages.handle("chat:create-conversation", (_, title, modelId, channelId) => {
    // Without a title the store chooses one. Text made of spaces is not empty here, so it reaches
    // `checkedTitle` and is refused.
    const conversation = conversations.createConversation(
      title ? checkedTitle(title) : undefined,
      optionalText(modelId),
      optionalText(channelId),
    );
    listChanged({ conversation });
    return conversation;
  });
  // The time tells automatic naming that a person has decided.
  messages.handle("chat:update-title", (_, id, title) =>
    tidy(id, () => ({ title: checkedTitle(title), titleLockedAt: Date.now() })),
  );
  messages.handle("chat:auto-title", async (_, input) => listed(await titles.followConversation(input)));
  messages.handle("chat:regenerate-title", async (_, id, channelId, modelId) =>
    listed(await titles.regenerate(id, channelId, modelId)),
  );
  messages.handle("chat:toggle-pin", (_, id) => tidy(id, ({ pinned }) => ({ pinned: !pinned })));
  messages.handle("chat:toggle-archive", (_, id) => tidy(id, ({ archived }) => ({ archived: !archived })));
  messages.handle("chat:delete-conversation", async (_, id) => {
    // Waits until the reply has ended, so that it is not stored into a conversation that has just
    // been deleted.
    await service.stop(id);
    conversations.deleteConversation(id);
    listChanged({ deletedId: id });
  });

  messages.handle("chat:send-message", ({ window }, input) => {
    const request = checkedSendRequest(input);
    const { conversationId, channelId, modelId } = request;
    // Taken before sending, because the title and model from before the question decide below what
    // has to be updated.
    const before = existing(conversationId);
    const attachments = attachmentsOf(conversationId, request.attachments);
    const chosen = { channelId, modelId };
    const routed = ports.routeModel(conversationId, chosen);
    const send = (model: ModelChoice) =>
      service.send({ ...request, ...model, attachments }, audience.readerFor(conversationId, window));
    try {
      // Nothing is awaited, so only an error thrown at once leads to the second attempt. A reply
      // that fails later is not sent again with the other model.
      send(routed);
    } catch (error) {
      // Nobody has chosen that model for this question, and nothing has been sent.
      if (routed === chosen) throw error;
      send(chosen);
    }
    // Either a title other than the default or a person's earlier decision keeps the title as it
    // is, even if that person chose the default words.
    const isNamed = before.title !== DEFAULT_CONVERSATION_TITLE || before.titleLockedAt;
    const title = isNamed ? undefined : provisionalTitle(request.userMessage);
    // With no new title and the same model there is nothing to store, and the windows just get the
    // conversation's current state. Otherwise the person's own choice is stored, not the routed
    // model.
    if (!title && before.channelId === channelId && before.modelId === modelId)
      listChanged({ conversation: existing(conversationId) });
    else tidy(conversationId, () => ({ ...chosen, ...(title && { title, titleAutoGeneratedAt: Date.now() }) }));
  });
  messages.handle("chat:stop-generation", (_, id, runId) => service.stop(id, optionalText(runId)));
  messages.handle("chat:update-conversation-model", (_, id, modelId, channelId) =>
    tidy(id, () => ({ modelId: optionalText(modelId), channelId: optionalText(channelId) })),
  );

  messages.handle("chat:get-recent-messages", ({ window }, id, limit, options) => {
    // Limits of 0 and 5000 become 1 and 2000. Anything that is not a whole number, such as 1.5 or
    // a missing limit, also gives 2000.
    const count = Number.isSafeInteger(limit) ? Math.min(Math.max(limit, 1), MAX_PAGE_LENGTH) : MAX_PAGE_LENGTH;
    const page = conversations.getRecentMessages(existing(id).id, count, optionalText(options?.beforeId));
    const reply = options?.followsReply ? service.replyInProgress(id) : undefined;
    if (!reply) return page;
    // The window joins the audience in the same step in which the reply so far is read. Without an
    // await between them, no piece can be lost in the gap.
    audience.add(id, window);
    return { ...page, reply };
  });
  messages.handle("chat:get-branch", (_, id) => conversations.getConversationBranch(existing(id).id));
  messages.handle("chat:export-markdown", ({ window }, conversationId) => {
    const { id, title } = existing(conversationId);
    // The branch is read only when `saveMarkdown` calls this.
    const readText = async () => conversationMarkdown(await conversations.getConversationBranchFull(id));
    return ports.saveMarkdown(title, readText, window);
  });
  messages.handle("chat:get-message-content", (_, id, messageId) =>
    conversations.getMessageContent(existing(id).id, messageId),
  );
  messages.handle("chat:get-branch-tree", (_, id) => conversations.getBranchTree(existing(id).id));

  // A reply that is being written hangs under a message of the branch.
  messages.handle("chat:set-active-path", async (_, id, path) => {
    await service.stop(id);
    return conversations.setActivePath(id, path);
  });
  messages.handle("chat:fork-branch-at", async (_, id, anchorId, payload) => {
    // The edit is checked before the stop, so a faulty one does not interrupt a reply that is
    // being written.
    const edit = checkedEdit(payload, attachmentsOf(existing(id).id, payload?.attachments));
    await service.stop(id);
    return conversations.forkBranchAt(id, anchorId, edit);
  });
  messages.handle("chat:delete-message", async (_, id, messageId) => {
    await service.stop(id);
    return conversations.deleteMessageFromTree(id, messageId);
  });
  messages.handle("chat:update-context-dividers", (_, id, dividers) => {
    // `every` judges the returned text itself, so an empty ID is refused just like a number.
    if (!Array.isArray(dividers) || !dividers.every(optionalText)) throw new Error("上下文分隔线无效");
    conversations.updateContextDividers(existing(id).id, dividers);
    // Read again, because the announcement must carry the new dividers.
    listChanged({ conversation: existing(id) });
  });

  messages.handle("chat:search-messages", (_, query) =>
    conversations.searchConversationMessages(optionalText(query)?.trim() ?? ""),
  );
}

/**
 * Page input may be of any type whatever its declaration says. Anything but text counts as not
 * given, while an empty text is kept.
 */
function optionalText(value: unknown): string | undefined {
  return typeof value === "string" ? value : undefined;
}
