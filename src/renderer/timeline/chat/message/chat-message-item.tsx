/*
 * Draws one message of the chat, whether it is stored or still coming in. `ChatMessageItem` sets
 * the frame and hands its props on to `Question` or `Reply`. A question gives way to an edit form
 * while it is being changed. A reply stacks author, reasoning, text with tool activity, failures,
 * attachments and the action row, and `isStreaming` and `isStored` decide which of these appear.
 * Ids for the parts are built from `place`, so they outlast the step from live to stored.
 */
import type { ConversationMessage } from "@riziro/shared/messages";
import { parseQuotedFileBlocks } from "@riziro/shared/quotes";
import { useMemo } from "react";
import { MessageAttachments } from "../../../attachments";
import { Spinner } from "../../../ui/spinner";
import { MessageMarkdown } from "../../markdown/message-markdown";
import { ToolActivitySummary } from "./tool-summary";
import { MessageAuthorRow, UserAuthorRow } from "../../message/author-row";
import { InlineEditForm } from "./inline-edit-form";
import { MessageActionRow } from "./message-action-row";
import type { MessageActions } from "./message-actions";
import { MessageFrame, QuestionBody } from "../../message/message-frame";
import { MissingReply } from "../../message/missing-reply";
import { Reasoning } from "../../message/reasoning";
import { stretchesOf } from "./tool-activity";
import { ReplyFailure } from "./reply-failure";
import { useElapsedSeconds } from "../../message/use-elapsed-seconds";

export interface ChatMessageItemProps {
  conversationId: string;
  /**
   * Either a stored message or one made from the live reply, whose id is then `live:` followed by
   * the run's id.
   */
  message: ConversationMessage;
  /** Names its parts for the scroller. Unlike the message's id it stays the same when the message is stored. */
  place: string;
  actions: MessageActions;
  /** The question that a reply answers, so that it can be asked again. */
  question?: ConversationMessage;
  /** Nothing follows it. */
  isLast?: boolean;
  /**
   * The ids of all messages at this place, this one among them; undefined when it stands there
   * alone.
   */
  versions?: readonly string[];
  isEditing?: boolean;
  /**
   * Undefined for a stored message, false for a live reply that has ended but does not yet stand
   * among the messages.
   */
  isStreaming?: boolean;
  /** When the model's service will be asked again. */
  resumesAt?: number | undefined;
  /** Nothing can be done with a reply that the host does not hold. */
  isStored?: boolean;
  /** Questions and replies stand in columns of their own, so all begin at the left. */
  isParallelMode?: boolean;
}

/**
 * Any role other than `user` is drawn as a reply.
 */
export function ChatMessageItem(props: ChatMessageItemProps) {
  const { message, isStreaming, isParallelMode } = props;
  return (
    <MessageFrame message={message} isStreaming={isStreaming} isAlwaysLeft={isParallelMode}>
      {message.role === "user" ? <Question {...props} /> : <Reply {...props} />}
    </MessageFrame>
  );
}

function Question(props: ChatMessageItemProps) {
  const { message, actions, isEditing = false } = props;
  const { content, attachments = [] } = message;
  // Must stay above the early return for editing, since hooks have to run in the same order on
  // each render.
  const { quotes, text } = useMemo(() => parseQuotedFileBlocks(content), [content]);
  // The form gets the whole message, not the split text and quotes. Without an `onSubmitEdit`
  // action the submit answers undefined, which the form takes as not stored.
  if (isEditing) {
    return (
      <>
        <UserAuthorRow time={message.createdAt} />
        <InlineEditForm
          conversationId={props.conversationId}
          message={message}
          onSubmit={(edit) => actions.onSubmitEdit?.(message, edit)}
          onCancel={() => actions.onCancelEdit?.()}
        />
      </>
    );
  }
  return (
    <QuestionBody
      id={`${props.place}:question`}
      time={message.createdAt}
      attachments={attachments}
      quotes={quotes}
      text={text}
    >
      <MessageActionRow {...props} text={text} />
    </QuestionBody>
  );
}

/**
 * An empty reply has three states. While it streams without reasoning, `Waiting` shows. Once
 * stored with no content, error or attachment, `MissingReply` says why. In between, when it has
 * ended but is not stored yet, neither shows, so the reader is not told too early that nothing
 * came.
 */
function Reply(props: ChatMessageItemProps) {
  const { message, place, question, actions, isStreaming = false, isStored = true } = props;
  const { content, reasoning, error, stopped, createdAt, toolActivities = [], attachments = [] } = message;
  const { onResend } = actions;
  // Undefined unless both the question and the handler are there; `MissingReply` and
  // `ReplyFailure` share it.
  const resend = question && onResend && (() => onResend(question));
  // Reasoning of nothing but whitespace counts as none, so it opens no empty block and does not
  // hide `Waiting`.
  const thought = reasoning?.trim();
  return (
    <>
      <MessageAuthorRow model={message.model} time={createdAt} />
      {thought && (
        <div className="mb-1.5">
          <Reasoning
            label={isStreaming && !content ? "正在思考…" : "思考过程"}
            id={`${place}:reasoning`}
            isStreaming={isStreaming && !content}
            isOpenAtFirst={isStreaming && props.isParallelMode === true}
          >
            {thought}
          </Reasoning>
        </div>
      )}
      {stretchesOf(content, toolActivities).map(({ from, activities, text }, index, { length }) => {
        // The first stretch takes the bare place and later ones add where they begin: with place
        // `m1`, a second stretch from 120 gets `m1@120`. The ids therefore hold while more
        // stretches are added behind.
        const id = index === 0 ? place : `${place}@${from}`;
        // Only the last stretch can still change, so the earlier ones are drawn as finished even
        // while the reply streams.
        const isGrowing = isStreaming && index === length - 1;
        return (
          <div key={from} className={index > 0 ? "mt-1.5" : undefined}>
            {activities.length > 0 && (
              <ToolActivitySummary
                id={`${id}:tools`}
                activities={activities}
                isStreaming={isGrowing}
                startedAt={createdAt}
              />
            )}
            {text && (
              <MessageMarkdown id={id} isStreaming={isGrowing}>
                {text}
              </MessageMarkdown>
            )}
          </div>
        );
      })}
      {!content && isStreaming && !thought && <Waiting since={createdAt} resumesAt={props.resumesAt} />}
      {!content && isStored && !error && attachments.length === 0 && (
        <MissingReply onResend={resend}>{stopped ? "回复在开始之前已停止" : "模型没有给出内容"}</MissingReply>
      )}
      {message.picturesLeftOut && (
        <p className="mt-1.5 text-caption text-muted-foreground">
          模型没有看到图片：它的服务没有接受。请换一个能看图的模型，或换一张图片再问一次。
        </p>
      )}
      {error && (
        <ReplyFailure
          message={message}
          hasBegun={Boolean(content)}
          onRetry={resend}
          onContinue={props.isLast ? actions.onContinue : undefined}
        />
      )}
      {attachments.length > 0 && (
        <div className="mt-3">
          <MessageAttachments attachments={attachments} />
        </div>
      )}
      {/* The actions have their room from the start: nothing moves when the reply ends. */}
      {isStreaming ? (
        <div className="mt-1.5 h-6" />
      ) : (
        <MessageActionRow {...props} actions={isStored ? actions : {}} text={content} />
      )}
    </>
  );
}

function Waiting({ since, resumesAt = 0 }: { since: number; resumesAt?: number | undefined }) {
  const seconds = useElapsedSeconds(true, since);
  // Seconds until the next try, counted from the start of the reply. If `resumesAt` lies 30
  // seconds after `since` and 12 have passed, 18 are left. Without `resumesAt` the default 0 makes
  // this far below zero, and the plain waiting text shows.
  const rest = Math.round((resumesAt - since) / 1000) - seconds;
  return (
    <p
      role="status"
      className="flex h-6 items-center gap-1.5 text-control text-muted-foreground tabular-nums [&>svg]:size-4"
    >
      <Spinner />
      {rest > 0 ? (
        <span>
          模型服务暂时不接受新请求，<span aria-live="off">{rest} 秒后</span>会自动重试
        </span>
      ) : (
        <span>正在等待回复{seconds > 0 && <span aria-live="off">（{seconds} 秒）</span>}</span>
      )}
    </p>
  );
}
