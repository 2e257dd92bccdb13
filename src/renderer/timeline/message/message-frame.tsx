/*
 * Gives a message its outer article and, for a question, the body inside it. The frame works out
 * the side and publishes it as `data-side` next to the `group/message` class, so whatever is
 * nested in it can mirror itself by CSS without being passed the side. The body stacks author,
 * files, quotes and words, followed by what the caller puts below. The exported class strings rely
 * on the same group.
 */
import type { ParsedQuote } from "@riziro/shared/quotes";
import { useId, useState, type ReactNode } from "react";
import { MessageAttachments, type ShownAttachment } from "../../attachments";
import { useAppSetting } from "../../state/settings/app-settings";
import { decideUserMessagePopIn } from "../scroller/pop-in";
import { CollapsibleMessageBubble } from "./collapsible-bubble";
import { UserAuthorRow } from "./author-row";
import { QuoteChips } from "./quote-chips";
import { useReadWhenWhole } from "./read-when-whole";

/**
 * Turns its order around only inside an element with `group/message` and `data-side`; elsewhere it
 * stays left to right.
 */
export const messageFooter =
  "-mx-1 flex h-6 items-center gap-1.5 text-caption whitespace-nowrap text-muted-foreground group-data-[side=right]/message:flex-row-reverse";

/**
 * Needs a `group/message` ancestor to become visible again. The hidden controls keep their space
 * and stay reachable by keyboard.
 */
export const shownOnHover =
  "flex items-center opacity-0 transition-opacity group-focus-within/message:opacity-100 group-hover/message:opacity-100";

interface MessageFrameProps {
  message: { id: string; role: string; createdAt?: number };
  isStreaming?: boolean;
  /** Questions begin at the left like replies, whatever the settings say. */
  isAlwaysLeft?: boolean;
  children: ReactNode;
}

/** Puts a message on its side, and lets one that has just been sent pop in. */
export function MessageFrame({ message, isStreaming, isAlwaysLeft, children }: MessageFrameProps) {
  // Kept from the first render, so that the many renders of a streaming message cannot start or
  // drop the animation.
  const [popIn] = useState(() => decideUserMessagePopIn(message));
  const element = useReadWhenWhole<HTMLElement>(isStreaming);
  const position = useAppSetting("userMessagePosition");
  // Ties the article to its heading by `aria-labelledby`, so it has to differ between the frames
  // on a page.
  const speakerId = useId();
  // The right side needs all three: a user's message, the setting at `right`, and no override.
  // Replies stay on the left even when the setting says `right`.
  const isOnRight = message.role === "user" && position === "right" && !isAlwaysLeft;
  return (
    <article
      ref={element}
      aria-labelledby={speakerId}
      data-pop-in={popIn}
      data-message-role={message.role}
      data-side={isOnRight ? "right" : "left"}
      aria-busy={isStreaming}
      className={`message-item ${message.role === "user" ? "is-user" : "is-assistant"} group/message rounded-sm outline-offset-4 ${popIn === "none" ? "" : "animate-user-message-pop-in"}`}
    >
      {/* Screen readers lead from heading to heading. Without text it is neither found nor copied. */}
      <h2 id={speakerId} aria-label={message.role === "user" ? "你" : "回复"} className="sr-only" />
      {children}
    </article>
  );
}

interface QuestionBodyProps {
  id: string;
  time: number | undefined;
  attachments: readonly ShownAttachment[];
  quotes: readonly ParsedQuote[];
  text: string;
  /** What stands below it. */
  children: ReactNode;
}

/** What the person has sent: files, quotes and words. */
export function QuestionBody({ id, time, attachments, quotes, text, children }: QuestionBodyProps) {
  // The inner column inherits `align-items`, so its parts keep to the same edge as the outer one
  // without a side rule of their own. Files, quotes or text that are empty render nothing and so
  // leave no gap.
  return (
    <div className="-mb-2 flex flex-col items-start group-data-[side=right]/message:ml-[12%] group-data-[side=right]/message:items-end">
      <UserAuthorRow time={time} />
      <div className="flex max-w-full flex-col [align-items:inherit] gap-2">
        {attachments.length > 0 && <MessageAttachments attachments={attachments} />}
        {quotes.length > 0 && <QuoteChips quotes={quotes} />}
        {text && <CollapsibleMessageBubble id={id}>{text}</CollapsibleMessageBubble>}
      </div>
      {children}
    </div>
  );
}
