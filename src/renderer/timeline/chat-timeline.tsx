import type { ConversationMessage } from "@riziro/shared/messages";
import { useCallback, useEffect, useRef, useState, type ReactNode } from "react";
import { Button } from "../ui/button";
import { StatusNotice } from "../ui/status-notice";
import { ContextDividerRow } from "./context-divider-row";
import { EarlierMessagesLoader } from "./earlier-messages-loader";
import { LiveReplyView, type LiveReplyAtom } from "./live-reply";
import { ChatMessageItem } from "./message/chat-message-item";
import type { MessageActions } from "./message/message-actions";
import { Conversation, ConversationScrollRegion, ScrollToLatestButton } from "./scroller/conversation";
import { FollowIntentWatcher } from "./scroller/follow-requests";
import { ConversationScrollRestorer } from "./scroller/saved-positions";

export interface ChatTimelineProps {
  conversationId: string;
  /** Those of the active branch that have been loaded, oldest first. A message that did not change stays the same object. */
  messages: readonly ConversationMessage[];
  isLoaded: boolean;
  /** There are older ones; `onLoadMore` puts them in front. */
  hasMore: boolean;
  onLoadMore(): Promise<void>;
  /** Keep the atom the same: the reply alone reads it. Null once the reply stands among the messages. */
  replyAtom: LiveReplyAtom;
  actions: MessageActions;
  /** The question that is being changed in its place. */
  editingId?: string | null;
  /** For the messages that are not alone at their place: the ids of all that stand there. */
  versions?: Readonly<Record<string, readonly string[]>>;
  /** The messages after which the model forgets what was before. */
  contextDividers?: readonly string[];
  onDeleteDivider?(messageId: string): void;
  /** Shown when there is no message. */
  emptyState?: ReactNode;
  /** Shown after the last message: what went wrong, or what to do next. */
  children?: ReactNode;
}

export default function LoadedChatTimeline(props: ChatTimelineProps) {
  // Another conversation begins anew, with its own place and state.
  return <Timeline key={props.conversationId} {...props} />;
}

function Timeline({ conversationId, messages, isLoaded, hasMore, onLoadMore, ...props }: ChatTimelineProps) {
  const { replyAtom, actions, editingId, versions, contextDividers = [], onDeleteDivider } = props;
  const earlier = useEarlierMessages(hasMore, onLoadMore);
  const last = messages.at(-1);
  const { onResend } = actions;

  return (
    <Conversation aria-label="消息" data-riziro-navigation-region="conversation">
      <ConversationScrollRestorer id={conversationId} isReady={isLoaded} />
      <EarlierMessagesLoader hasMore={hasMore} isLoading={earlier.isLoading} onLoadMore={earlier.load} />
      <FollowIntentWatcher sessionId={conversationId} isLoaded={isLoaded} />
      <ConversationScrollRegion className="mx-auto min-h-full w-full max-w-184 gap-6 px-6 pt-6 pb-10">
        {earlier.failure !== null && (
          <StatusNotice message={earlier.failure} onRetry={() => void earlier.load().catch(() => {})} />
        )}
        {messages.map((message, index) => (
          <div key={message.id} data-message-id={message.id}>
            <ChatMessageItem
              conversationId={conversationId}
              message={message}
              question={message.error ? questionOf(messages, index) : undefined}
              actions={actions}
              isEditing={message.id === editingId}
              versions={versions?.[message.id]}
            />
            {contextDividers.includes(message.id) && (
              <ContextDividerRow onDelete={onDeleteDivider && (() => onDeleteDivider(message.id))} />
            )}
          </div>
        ))}
        <LiveReplyView replyAtom={replyAtom}>
          {isLoaded && !last && props.emptyState}
          {isLoaded && last?.role === "user" && last.id !== editingId && (
            <div className="flex items-center gap-3 text-control text-muted-foreground">
              这个问题还没有得到回复
              {onResend && (
                <Button size="small" onClick={() => onResend(last)}>
                  重新发送
                </Button>
              )}
            </div>
          )}
        </LiveReplyView>
        {props.children}
      </ConversationScrollRegion>
      <ScrollToLatestButton />
    </Conversation>
  );
}

function questionOf(messages: readonly ConversationMessage[], reply: number): ConversationMessage | undefined {
  return messages.slice(0, reply).findLast(({ role }) => role === "user");
}

interface EarlierMessages {
  isLoading: boolean;
  failure: string | null;
  load(): Promise<void>;
}

/** One load at a time; what comes after the view has gone changes nothing. */
function useEarlierMessages(hasMore: boolean, onLoadMore: () => Promise<void>): EarlierMessages {
  const [state, setState] = useState<{ isLoading: boolean; failure: string | null }>({
    isLoading: false,
    failure: null,
  });
  const isRunning = useRef(false);
  const isGone = useRef(false);
  useEffect(() => {
    isGone.current = false;
    return () => void (isGone.current = true);
  }, []);

  const load = useCallback(async () => {
    if (isRunning.current || !hasMore) return;
    isRunning.current = true;
    setState({ isLoading: true, failure: null });
    let failure: string | null = null;
    try {
      await onLoadMore();
    } catch (error) {
      failure = (error instanceof Error && error.message) || "历史消息加载失败";
      throw error;
    } finally {
      isRunning.current = false;
      if (!isGone.current) setState({ isLoading: false, failure });
    }
  }, [hasMore, onLoadMore]);
  return { ...state, load };
}
