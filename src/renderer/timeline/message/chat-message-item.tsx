/*
 * Renders one conversation message as an article: a question when its role is `user`, a reply for
 * any other role. A question shows its files and its text without context blocks, or the inline
 * edit form in their place. A reply runs from author, tool activity and reasoning through the
 * content to a failure notice and attachments. Outside editing both end in the same action row,
 * which receives the conversation id and versions through the rest props. What the user does
 * leaves through `actions`; the only state kept here is the pop-in decision.
 */
import type { ConversationMessage } from "@riziro/shared/messages";
import { stripContextBlocks } from "@riziro/shared/sessions";
import { memo, useMemo, useState } from "react";
import { Button } from "../../ui/button";
import { Notice } from "../../ui/notice";
import { MessageMarkdown } from "../markdown/message-markdown";
import { decideUserMessagePopIn } from "../scroller/pop-in";
import { MessageAttachments } from "./attachments";
import { AuthorRow } from "./author-row";
import { InlineEditForm } from "./inline-edit-form";
import { MessageActionRow } from "./message-action-row";
import type { MessageActions } from "./message-actions";
import { Reasoning } from "./reasoning";
import { ToolActivitySummary } from "./tool-summary";

export interface ChatMessageItemProps {
  conversationId: string;
  message: ConversationMessage;
  actions: MessageActions;
  /** The question that a failed reply answers, so that it can be asked again. */
  question?: ConversationMessage;
  versions?: readonly string[];
  isEditing?: boolean;
}

export const ChatMessageItem = memo(function ChatMessageItem(props: ChatMessageItemProps) {
  const { message } = props;
  // Decided once, at mount. Asking again on later renders could add or drop the animation class on
  // a message that is already on screen.
  const [popIn] = useState(() => decideUserMessagePopIn(message));
  return (
    <article
      data-pop-in={popIn}
      data-message-role={message.role}
      className={`group/message ${popIn === "none" ? "" : "animate-user-message-pop-in"}`}
    >
      {message.role === "user" ? <Question {...props} /> : <Reply {...props} />}
    </article>
  );
});

function Question({ message, actions, isEditing = false, ...rest }: ChatMessageItemProps) {
  const { content, attachments = [] } = message;
  // Both shown and copied. If nothing is left after stripping, the bubble is left out, but the
  // action row still goes by the unstripped `content` to decide whether it appears. The hook must
  // stay above the early return, since React needs the same hooks on each render.
  const text = useMemo(() => stripContextBlocks(content), [content]);
  if (isEditing) {
    return (
      <InlineEditForm
        message={message}
        onSubmit={(edit) => void actions.onSubmitEdit?.(message, edit)}
        onCancel={() => actions.onCancelEdit?.()}
      />
    );
  }
  return (
    <div className="-mb-3 ml-auto flex w-fit max-w-[88%] flex-col items-end gap-2">
      {attachments.length > 0 && <MessageAttachments attachments={attachments} />}
      {text && (
        <div className="riziro-question max-w-full rounded-lg bg-muted px-4 py-2.5">
          <MessageMarkdown id={message.id}>{text}</MessageMarkdown>
        </div>
      )}
      <MessageActionRow message={message} copiedText={text} actions={actions} {...rest} />
    </div>
  );
}

/**
 * Content and error can occur together: a reply that broke off shows what arrived and then a
 * notice that it was interrupted, while an error without content says that no reply came. The line
 * about stopping appears only when there is neither content nor error.
 */
function Reply({ message, question, ...rest }: ChatMessageItemProps) {
  const { id, content, reasoning, error, stopped, toolActivities = [], attachments = [] } = message;
  // An empty string still counts as a failure; only null and undefined mean that there was none.
  const hasFailed = error !== undefined && error !== null;
  // Retrying sends the question again, not this reply, so the button needs both the handler and
  // `question`.
  const { onResend } = rest.actions;
  return (
    <>
      <AuthorRow model={message.model} time={message.createdAt} />
      {toolActivities.length > 0 && <ToolActivitySummary activities={toolActivities} />}
      {reasoning?.trim() && <Reasoning>{reasoning}</Reasoning>}
      {content && <MessageMarkdown id={id}>{content}</MessageMarkdown>}
      {!content && stopped && !hasFailed && <p className="text-muted-foreground">回复在开始之前已停止</p>}
      {hasFailed && (
        <div className={content ? "mt-3" : ""}>
          <Notice
            tone="danger"
            title={content ? "回复中断了" : "没有得到回复"}
            actions={
              question &&
              onResend && (
                <Button size="small" onClick={() => onResend(question)}>
                  重试
                </Button>
              )
            }
          >
            <span className="select-text">{errorText(error)}</span>
          </Notice>
        </div>
      )}
      {attachments.length > 0 && (
        <div className="mt-3">
          <MessageAttachments attachments={attachments} />
        </div>
      )}
      <MessageActionRow message={message} copiedText={content} {...rest} />
    </>
  );
}

/**
 * Makes readable text of whatever was stored as the error. The second case has to come before the
 * JSON: `message` of an `Error` is not enumerable, so `JSON.stringify` would give only `{}`. An
 * object without a message, such as `{ code: 500 }`, becomes `{"code":500}`.
 */
function errorText(error: unknown): string {
  if (typeof error === "string") return error;
  if (typeof error === "object" && error !== null && "message" in error) return String(error.message);
  return JSON.stringify(error);
}
