/*
 * Draws one stored message to be read: who wrote it and when, how it ended, its text and the names
 * of its attachments. The content stands as plain text with its line breaks kept, so Markdown
 * signs remain visible.
 */
import type { ConversationMessage } from "@riziro/shared/messages";
import { Paperclip } from "lucide-react";
import { memo } from "react";
import { Badge } from "../../../ui/badge";

const writers = { user: "你", assistant: "助手", system: "系统" };
/**
 * Made once for all messages, as building a formatter costs far more than using it.
 */
const time = new Intl.DateTimeFormat("zh-CN", { dateStyle: "medium", timeStyle: "short" });

/**
 * With memo a message is drawn again only when another object comes in, so one changed in place
 * would keep its old look.
 */
export const StoredMessage = memo(function StoredMessage({ message }: { message: ConversationMessage }) {
  // The default covers a missing list only, not null.
  const { role, content, createdAt, model, stopped, error, attachments = [] } = message;
  return (
    <article className={role === "user" ? "rounded-lg bg-muted px-4 py-3" : ""}>
      <header className="mb-1 flex flex-wrap items-center gap-x-2 text-caption text-muted-foreground">
        <span className="font-medium">{(role === "assistant" && model) || writers[role]}</span>
        <time className="tabular-nums">{time.format(createdAt)}</time>
        {stopped && <Badge>已停止</Badge>}
        {error !== undefined && error !== null && <Badge tone="danger">出错</Badge>}
      </header>
      <p className="text-reading wrap-anywhere whitespace-pre-wrap select-text">{content}</p>
      {attachments.length > 0 && (
        <ul aria-label="附件" className="mt-2 flex flex-wrap gap-x-4 gap-y-1 text-control text-muted-foreground">
          {attachments.map(({ id, filename }) => (
            <li key={id} className="flex max-w-full items-center gap-1 wrap-anywhere">
              <Paperclip aria-hidden className="size-4 shrink-0" />
              {filename}
            </li>
          ))}
        </ul>
      )}
    </article>
  );
});
