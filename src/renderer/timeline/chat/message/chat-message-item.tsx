import type { ConversationMessage } from "@riziro/shared/messages";
import { parseQuotedFileBlocks } from "@riziro/shared/quotes";
import { useMemo, useState } from "react";
import { MessageAttachments } from "../../../attachments";
import { useAppSetting } from "../../../state/settings/app-settings";
import { Spinner } from "../../../ui/spinner";
import { MessageMarkdown } from "../../markdown/message-markdown";
import { decideUserMessagePopIn } from "../../scroller/pop-in";
import { ToolActivitySummary } from "./tool-summary";
import { MessageAuthorRow } from "../../message/author-row";
import { CollapsibleMessageBubble } from "../../message/collapsible-bubble";
import { InlineEditForm } from "./inline-edit-form";
import { MessageActionRow } from "./message-action-row";
import type { MessageActions } from "./message-actions";
import { MissingReply } from "./missing-reply";
import { QuoteChips } from "../../message/quote-chips";
import { Reasoning } from "../../message/reasoning";
import { ReplyFailure } from "./reply-failure";
import { useElapsedSeconds } from "../../message/use-elapsed-seconds";

export interface ChatMessageItemProps {
  conversationId: string;
  message: ConversationMessage;
  /** Names its parts for the scroller. Unlike the message's id it stays the same when the message is stored. */
  place: string;
  actions: MessageActions;
  /** The question that a reply answers, so that it can be asked again. */
  question?: ConversationMessage;
  versions?: readonly string[];
  isEditing?: boolean;
  isStreaming?: boolean;
  /** Nothing can be done with a reply that the host does not hold. */
  isStored?: boolean;
  /** Questions and replies stand in columns of their own, so all begin at the left. */
  isParallelMode?: boolean;
}

export function ChatMessageItem(props: ChatMessageItemProps) {
  const { message } = props;
  const [popIn] = useState(() => decideUserMessagePopIn(message));
  const position = useAppSetting("userMessagePosition");
  const isOnRight = message.role === "user" && position === "right" && !props.isParallelMode;
  return (
    <article
      data-pop-in={popIn}
      data-message-role={message.role}
      data-side={isOnRight ? "right" : "left"}
      aria-busy={props.isStreaming}
      className={`group/message ${popIn === "none" ? "" : "animate-user-message-pop-in"}`}
    >
      {message.role === "user" ? <Question {...props} /> : <Reply {...props} />}
    </article>
  );
}

function Question(props: ChatMessageItemProps) {
  const { message, actions, isEditing = false } = props;
  const { content, attachments = [] } = message;
  const { quotes, text } = useMemo(() => parseQuotedFileBlocks(content), [content]);
  if (isEditing) {
    return (
      <InlineEditForm
        conversationId={props.conversationId}
        message={message}
        onSubmit={(edit) => actions.onSubmitEdit?.(message, edit)}
        onCancel={() => actions.onCancelEdit?.()}
      />
    );
  }
  return (
    <div className="-mb-2 flex flex-col items-start group-data-[side=right]/message:ml-[12%] group-data-[side=right]/message:items-end">
      <div className="flex max-w-full flex-col [align-items:inherit] gap-2">
        {attachments.length > 0 && <MessageAttachments attachments={attachments} />}
        {quotes.length > 0 && <QuoteChips quotes={quotes} />}
        {text && <CollapsibleMessageBubble id={`${props.place}:question`}>{text}</CollapsibleMessageBubble>}
      </div>
      <MessageActionRow {...props} text={text} />
    </div>
  );
}

function Reply(props: ChatMessageItemProps) {
  const { message, place, question, actions, isStreaming = false, isStored = true } = props;
  const { content, reasoning, error, stopped, createdAt, toolActivities = [], attachments = [] } = message;
  const { onResend } = actions;
  const thought = reasoning?.trim();
  return (
    <>
      <MessageAuthorRow model={message.model} time={createdAt} />
      {toolActivities.length > 0 && (
        <ToolActivitySummary
          id={`${place}:tools`}
          activities={toolActivities}
          isStreaming={isStreaming}
          startedAt={createdAt}
        />
      )}
      {thought && (
        <Reasoning
          id={`${place}:reasoning`}
          isStreaming={isStreaming && !content}
          isOpenAtFirst={isStreaming && props.isParallelMode === true}
        >
          {thought}
        </Reasoning>
      )}
      {content && (
        <MessageMarkdown id={place} isStreaming={isStreaming}>
          {content}
        </MessageMarkdown>
      )}
      {!content && isStreaming && !thought && <Waiting since={createdAt} />}
      {!content && isStored && !error && attachments.length === 0 && (
        <MissingReply question={question} actions={actions}>
          {stopped ? "回复在开始之前已停止" : "模型没有给出内容"}
        </MissingReply>
      )}
      {error && (
        <ReplyFailure
          error={error}
          hasBegun={Boolean(content)}
          onRetry={question && onResend && (() => onResend(question))}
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

function Waiting({ since }: { since: number }) {
  const seconds = useElapsedSeconds(true, since);
  return (
    <p role="status" className="flex h-6 items-center gap-1.5 text-control text-muted-foreground tabular-nums *:size-4">
      <Spinner />
      正在等待回复{seconds > 0 && `（${seconds} 秒）`}
    </p>
  );
}
