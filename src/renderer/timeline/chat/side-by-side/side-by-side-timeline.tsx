/*
 * Shows one conversation as two columns that share their messages. `splitAtDividers` cuts the
 * messages where the context was cleared; the finished segments go into a box of their own above,
 * and the last one takes the live reply, the notice of a missing reply and the children. Each
 * `Segment` hands the same props to two `Column`s, which differ by `side`. Older messages are
 * first fetched by an effect, and after that at a click.
 */
import { useEffect, type ReactNode } from "react";
import { BusyLine } from "../../../ui/busy-line";
import { Button } from "../../../ui/button";
import { StatusNotice } from "../../../ui/status-notice";
import type { ChatTimelineProps } from "../chat-timeline";
import { ContextDividerRow } from "../context-divider-row";
import { noReplyAtom, useHasLiveReply } from "../live-reply";
import { MessageRows, type MessageRowsProps } from "../message-rows";
import { MissingReply } from "../../message/missing-reply";
import { MessageRevealer } from "../../navigation/message-revealer";
import { Conversation, ConversationScrollRegion, ScrollToLatestButton } from "../../scroller/conversation";
import { FollowIntentWatcher } from "../../scroller/follow-requests";
import { ConversationScrollRestorer } from "../../scroller/saved-positions";
import { useEarlierMessages } from "../../use-earlier-messages";
import { splitAtDividers } from "./context-segments";

/** So many messages are loaded unasked. Thousands would hold up the window, though nobody has looked for them. */
const LOADED_UNASKED = 120;

const sides = {
  user: { heading: "用户消息", placeholder: "暂无用户消息" },
  assistant: { heading: "助手回复", placeholder: "暂无助手回复" },
};

/** Questions on the left, replies on the right, each scrolling by itself. Where the context was cleared both begin anew. */
export default function SideBySideTimeline(props: ChatTimelineProps) {
  const { isLoaded, hasMore, onLoadMore, contextDividers = [], onDeleteDivider, children } = props;
  const { conversationId, messages, replyAtom, actions, editingId, versions } = props;
  const { isLoading, failure, load } = useEarlierMessages(hasMore, onLoadMore);
  // The effect below asks again after each load, until 120 messages are there, none are left or a
  // load fails. At 119 it still asks, so the total may pass 120. A failure has to stop it, or it
  // would try again at once, without end.
  const loadsUnasked = hasMore && messages.length < LOADED_UNASKED && failure === null;
  // The notice below tells of a failure.
  useEffect(() => void (loadsUnasked && !isLoading && load().catch(() => {})), [loadsUnasked, isLoading, load]);

  const shared = { conversationId, actions, editingId, versions, isLoaded };
  const earlier = splitAtDividers(messages, contextDividers);
  // `splitAtDividers` returns at least one segment, so there is something to pop, and `earlier`
  // keeps those that end at a divider. That is why `dividerId!` holds further down. If the newest
  // message is a divider, the tail has no messages.
  const tail = earlier.pop()!;
  const last = messages.at(-1);
  // The hook stands first so that it runs on each render; behind another `&&` it could be skipped,
  // which React forbids. A question being edited does not count as unanswered.
  const isUnanswered = !useHasLiveReply(replyAtom) && last?.role === "user" && last.id !== editingId;
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <header className="relative grid shrink-0 grid-cols-2 divide-x divide-border border-b border-border text-caption font-medium text-muted-foreground">
        <h2 className="px-[calc(var(--spacing)*4+var(--scrollbar-size))] py-2">{sides.user.heading}</h2>
        <h2 className="px-[calc(var(--spacing)*4+var(--scrollbar-size))] py-2">{sides.assistant.heading}</h2>
        {isLoading && <BusyLine />}
      </header>
      {failure !== null && <StatusNotice message={failure} onRetry={() => void load().catch(() => {})} />}
      {hasMore && !loadsUnasked && failure === null && (
        <div className="flex shrink-0 justify-center border-b border-border p-0.5">
          <Button kind="quiet" size="small" isBusy={isLoading} onClick={() => void load().catch(() => {})}>
            加载更早的消息
          </Button>
        </div>
      )}
      {earlier.length > 0 && (
        // Turned round, it begins at its end. However many there are, the newest messages keep their half.
        <div className="flex max-h-1/2 shrink-0 flex-col-reverse overflow-y-auto">
          <div>
            {earlier.map(({ dividerId, messages }) => (
              <div key={dividerId} className="*:last:mx-5 *:last:my-0">
                <Segment {...shared} dividerId={dividerId} messages={messages} replyAtom={noReplyAtom} />
                <ContextDividerRow onDelete={onDeleteDivider && (() => onDeleteDivider(dividerId!))} />
              </div>
            ))}
          </div>
        </div>
      )}
      <Segment {...shared} messages={tail.messages} replyAtom={replyAtom}>
        {isUnanswered && (
          <MissingReply onResend={actions.onResend && (() => actions.onResend?.(last))}>
            这个问题还没有得到回复
          </MissingReply>
        )}
        {children}
      </Segment>
    </div>
  );
}

interface SegmentProps extends Omit<MessageRowsProps, "side"> {
  dividerId?: string;
  isLoaded: boolean;
  /** Stands after the last reply. */
  children?: ReactNode;
}

/**
 * The children are taken out of the props here, or the spread would put them into the question
 * column too.
 */
function Segment({ children, ...props }: SegmentProps) {
  return (
    <div className="flex min-h-0 flex-1 divide-x divide-border">
      <Column {...props} side="user" />
      <Column {...props} side="assistant">
        {children}
      </Column>
    </div>
  );
}

function Column({ dividerId, isLoaded, children, ...rows }: SegmentProps & { side: keyof typeof sides }) {
  const { conversationId, messages, side } = rows;
  // Without a divider this is the newest segment, which alone has no height limit of its own. The
  // divider's id and the side also go into the id of the scroll position, so `m7:user` and
  // `m7:assistant` are remembered apart.
  const isTail = dividerId === undefined;
  // The question column asks about `noReplyAtom`, as a hook may not be left out for one side.
  const hasReply = useHasLiveReply(side === "assistant" ? rows.replyAtom : noReplyAtom);
  // Roles are compared with `user` alone, so a message of another role counts for the reply
  // column. Until the messages are loaded, no column is called empty.
  const isEmpty = isLoaded && !hasReply && !messages.some(({ role }) => (role === "user") === (side === "user"));
  return (
    <Conversation
      aria-label={sides[side].heading}
      data-riziro-navigation-region="conversation"
      resize={hasReply ? "smooth" : "instant"}
    >
      <FollowIntentWatcher sessionId={conversationId} isLoaded={isLoaded} isActive={isTail} />
      <ConversationScrollRestorer id={`${conversationId}:parallel:${dividerId ?? "tail"}:${side}`} isReady={isLoaded} />
      <ConversationScrollRegion className="gap-4 px-4 py-4" scrollClassName={isTail ? "" : "max-h-56"}>
        <MessageRows {...rows} />
        {isEmpty && <p className="py-4 text-center text-control text-muted-foreground">{sides[side].placeholder}</p>}
        {children}
      </ConversationScrollRegion>
      <MessageRevealer />
      <ScrollToLatestButton />
    </Conversation>
  );
}
