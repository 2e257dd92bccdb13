/*
 * Builds Chat together with its web search and pictures, and connects it to messages, backups,
 * attachments and the handover to a Core. These parts need one another, so several callbacks look
 * up `chat` or `recoverList` only when called, after both have been assigned. Changes go to the
 * windows either as one changed conversation or as a notice that the list is to be read anew. The
 * returned area adds recovery and the watcher of the tools file to what Chat offers.
 */
import { rootPlaces } from "@riziro/storage/root";
import type { ConversationChange } from "@riziro/shared/messages";
import { registerAttachmentHandlers } from "../models/attachments/handlers";
import { withoutToolKeys } from "../application/backup/secrets";
import { createChat } from "../models/chat";
import { markSelection } from "../outside/core/selection";
import { previewDir } from "../application/housekeeping/categories";
import { createPictures, type Pictures } from "../models/pictures";
import { createWebSearch, type WebSearch } from "../models/web-search";
import type { With } from "./areas";

export function wireChat(areas: With<"services">) {
  const { channels, models, attachments, documents } = areas.services;
  const { layout, desktop, secrets, catalogChanged } = areas;
  const listChanged = (change?: ConversationChange) => {
    if (change) desktop.messages.sendToAll("chat:conversation-changed", change);
    else catalogChanged("conversations");
  };
  // The search's key is kept among the settings of Chat's tools.
  const webSearch: WebSearch = createWebSearch({ http: channels.http, account: () => chat.searchAccount() });
  const pictures: Pictures = createPictures({
    http: channels.http,
    // Must stay a function: `chat` is declared further down, and reading it while the pictures are
    // being created would throw.
    settings: () => chat.pictureAccount(),
    account: areas.services.account,
  });
  const chat = createChat({
    layout,
    secrets,
    promptsChanged: () => catalogChanged("system-prompts"),
    listChanged,
    // Recovery is started without waiting, so the reader that met the unreadable list is not held
    // up by the rebuilding.
    listUnreadable: () => void recoverList(),
    channels: models,
    http: () => channels.http,
    attachments,
    webSearch,
    pictures,
  });
  const { conversations } = chat;
  const recoverList = (): Promise<void> =>
    areas.recoverList({
      name: "对话",
      path: layout.conversationsIndexPath,
      read: () => conversations.listConversations(),
      rebuild: conversations.rebuildConversationList,
      changed: listChanged,
    });
  chat.registerHandlers(desktop.messages);
  areas.carried.documents.push(
    { place: rootPlaces.systemPromptsPath, merge: chat.mergePrompts },
    // The file's watcher tells the windows.
    {
      place: rootPlaces.chatToolsPath,
      packedAs: "config/chat-tools.json",
      withoutKeys: withoutToolKeys,
      merge: chat.mergeTools,
    },
  );
  registerAttachmentHandlers(desktop.messages, {
    attachments,
    conversations,
    desktop,
    documents,
    http: () => channels.http,
    // The owner is read now, and the returned function is asked later. A request begun on the
    // desktop passes whatever the window selects meanwhile; one begun on another Core passes only
    // while isSameCore agrees.
    markOwner({ id }) {
      const { owner } = areas.core.targets.selection(id);
      const isSameCore = markSelection(areas.core.targets, id);
      return () => owner === "desktop" || isSameCore();
    },
    previewDir: previewDir(layout),
  });
  areas.handingOver.push(conversations.spellOutBranches);
  areas.workOnData.push(() => chat.titlesAtWork().map((title) => `「${title}」`));
  let endWatching: (() => void) | undefined;
  return {
    ...chat,
    webSearch,
    pictures,
    // The list's recovery is awaited before missing conversations are looked for, so the two do
    // not work on the list at once. Windows are told only if something was added, and a failure in
    // that last step is logged without failing the recovery.
    async recover(): Promise<void> {
      chat.recoverReplies();
      await recoverList();
      try {
        if (await conversations.listMissingConversations()) listChanged();
      } catch (error) {
        console.error("[对话管理] 无法核对对话列表:", error); // one that cannot be read is left as the person wanted
      }
    },
    startToolsWatcher: () => void (endWatching = chat.watchTools(desktop.messages)),
    // Does nothing if the watcher was never started, as there is no function to call yet.
    stopToolsWatcher: () => endWatching?.(),
  };
}
