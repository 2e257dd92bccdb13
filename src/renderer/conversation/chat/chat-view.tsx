/*
 * Puts together the chat page: a drop zone around messages and composer, with the prompt sidebar
 * beside it. The message part reads the newest messages on opening and feeds the timeline from the
 * conversation's atoms. Its source is either the loaded branch or an excerpt, a stretch of earlier
 * messages that takes precedence while it is set. Whatever belongs to the end of the branch, such
 * as the running reply, is held back during an excerpt.
 */
import type { ConversationMessage } from "@riziro/shared/messages";
import { useAtomValue, useStore } from "jotai";
import { useCallback, useEffect, useMemo, type CSSProperties } from "react";
import { draftTrayOf, FileDropZone } from "../../attachments";
import { useAppSetting } from "../../state/settings/app-settings";
import { ChatTimeline, noReplyAtom, WelcomeEmptyState } from "../../timeline";
import { keepClear } from "../../ui/kept-clear";
import { Notice } from "../../ui/notice";
import { StatusNotice } from "../../ui/status-notice";
import { ChatComposer } from "./chat-composer";
import { removeDivider } from "./context/context-dividers";
import { createMessageActions } from "./message-actions";
import { ChatNavigation, ExcerptBar } from "./navigation/chat-navigation";
import { useFoundMessage } from "./navigation/found-message";
import { MissingPromptsNotice } from "./prompts/missing-prompts-notice";
import { PromptSidebar } from "./prompts/prompt-sidebar";
import { useCoreRequests } from "./sending/core-requests";
import { sideBySideAtom } from "./side-by-side-button";
import { chatStateOf } from "./state/chat-state";
import { useConversation } from "./state/conversation-entry";
import { readEarlier, readNewest } from "./state/read-messages";
import { AgentRecommendBanner } from "./to-agent/agent-recommend-banner";

/** A conversation with a model: its messages, and below them the place to write. */
export function ChatView({ conversationId }: { conversationId: string }) {
  // Reaches the styles below as a custom property in pixels: a setting of 800 becomes "800px".
  const width = useAppSetting("chatContentWidth");
  return (
    <div className="@container/chat relative flex h-full">
      <FileDropZone
        onFiles={draftTrayOf(conversationId).add}
        className="flex min-w-0 flex-1 flex-col"
        style={{ "--chat-width": `${width}px` } as CSSProperties}
      >
        <ChatMessages conversationId={conversationId} />
        <div ref={keepClear} className="shrink-0">
          <AgentRecommendBanner conversationId={conversationId} />
          <ChatComposer conversationId={conversationId} />
        </div>
      </FileDropZone>
      <PromptSidebar conversationId={conversationId} />
    </div>
  );
}

/**
 * One shared array, so that the timeline gets the same reference on each render before messages
 * arrive. A new [] each time would look like a change.
 */
const none: readonly ConversationMessage[] = [];

/**
 * Separate from ChatView, so that the many atoms read here, some of which change as a reply is
 * written, do not render the composer and the sidebar again.
 */
function ChatMessages({ conversationId }: { conversationId: string }) {
  const store = useStore();
  const state = chatStateOf(conversationId);
  const conversation = useConversation(conversationId);
  const branch = useAtomValue(state.branch);
  const excerpt = useAtomValue(state.excerpt);
  const messages = useAtomValue(state.messages);
  const readFailure = useAtomValue(state.readFailure);
  const error = useAtomValue(state.error);
  const receipt = useAtomValue(state.receipt);
  const isReplying = useAtomValue(state.isReplying);
  const editingId = useAtomValue(state.editingId);
  const isSideBySide = useAtomValue(sideBySideAtom);

  // Reads again when another conversation is shown. The void matters: an effect may return only a
  // cleanup function, not a promise.
  useEffect(() => void readNewest(store, conversationId), [store, conversationId]);
  // A message found by the search is jumped to only once messages are there. An empty list counts
  // as loaded, undefined does not.
  useFoundMessage(conversationId, messages !== undefined);
  useCoreRequests(conversationId);
  const loadMore = useCallback(() => readEarlier(store, conversationId), [store, conversationId]);
  // Made anew when a reply starts or ends, because the set of actions differs: during a reply only
  // opening the history remains. Otherwise the object stays the same between renders.
  const actions = useMemo(
    () => createMessageActions(store, conversationId, isReplying),
    [store, conversationId, isReplying],
  );

  // With an excerpt, messages, hasMore and versions all have to come from it; mixing them with the
  // branch would load or count from the wrong end. Receipt and error are hidden then as well. An
  // "accepted" receipt shows only while no reply is running, and it fades in after a second, so a
  // quick reply replaces it unseen.
  return (
    <>
      {readFailure !== null && (
        <StatusNotice message={readFailure} onRetry={() => void readNewest(store, conversationId)} />
      )}
      <MissingPromptsNotice conversationId={conversationId} />
      <ChatTimeline
        conversationId={conversationId}
        isSideBySide={isSideBySide}
        messages={excerpt?.messages ?? messages ?? none}
        isLoaded={messages !== undefined}
        hasMore={(excerpt ?? branch)?.hasMore ?? false}
        onLoadMore={loadMore}
        replyAtom={excerpt ? noReplyAtom : state.reply}
        actions={actions}
        editingId={editingId}
        versions={(excerpt ?? branch)?.versions}
        contextDividers={conversation?.contextDividers}
        navigation={<ChatNavigation conversationId={conversationId} />}
        emptyState={<WelcomeEmptyState />}
        onDeleteDivider={(messageId) => void removeDivider(store, conversationId, messageId)}
      >
        {/* Mostly the reply says it sooner. */}
        {receipt && !excerpt && !(isReplying && receipt.state === "accepted") && (
          <p
            role="status"
            className="text-caption text-muted-foreground transition-opacity delay-1000 starting:opacity-0"
          >
            {receipt.label}
          </p>
        )}
        {error !== null && !excerpt && (
          <Notice tone="danger">
            <span className="select-text">{error}</span>
          </Notice>
        )}
      </ChatTimeline>
      {excerpt && <ExcerptBar conversationId={conversationId} lastId={excerpt.messages.at(-1)?.id} />}
    </>
  );
}
