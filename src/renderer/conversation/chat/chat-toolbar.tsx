/*
 * Lays out the controls that concern a whole conversation and handles pinning itself; search, tree
 * and prompt selection are given the id and look after themselves. The pinned state is read from
 * the conversation's entry, which the host's answer renews.
 */
import { useStore } from "jotai";
import { Pin } from "lucide-react";
import { desktopAPI } from "../../lib/desktop-api";
import { useAction } from "../../lib/use-action";
import { IconButton } from "../../ui/icon-button";
import { SystemPromptSelector } from "./prompts/prompt-selector";
import { ChatSearch } from "./navigation/chat-search";
import { SideBySideButton } from "./side-by-side-button";
import { showConversation, useConversation } from "./state/conversation-entry";
import { TreeSheet } from "./tree/tree-sheet";

/** What can be done with the conversation as a whole. It stands beside the tabs. */
export function ChatToolbar({ conversationId }: { conversationId: string }) {
  const store = useStore();
  const conversation = useConversation(conversationId);
  // There is no local pinned state: the button turns only when the host's answer has been put into
  // the entry.
  const pin = useAction("置顶失败", async () => {
    showConversation(store, await desktopAPI.togglePinConversation(conversationId));
  });
  // Has to stay below the hooks, since React needs the same hooks in the same order on every
  // render, with or without an entry.
  if (!conversation) return null;

  // An entry that says nothing about pinning counts as not pinned.
  const { pinned = false } = conversation;
  return (
    <div role="toolbar" aria-label="对话操作" className="flex shrink-0 items-center">
      <ChatSearch conversationId={conversationId} />
      <TreeSheet conversationId={conversationId} />
      <SystemPromptSelector conversationId={conversationId} />
      <IconButton
        label={pinned ? "取消置顶" : "置顶对话"}
        tooltipSide="bottom"
        aria-pressed={pinned}
        icon={<Pin />}
        onClick={() => pin.run()}
      />
      <SideBySideButton />
    </div>
  );
}
