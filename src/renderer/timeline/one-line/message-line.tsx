/*
 * Draws a message as an icon with at most two lines of text. A relayed message has its own icon
 * whatever its role; otherwise the role decides between the user's avatar and the reply's icon.
 * The text comes from `children` or `messagePreview`, and a placeholder stands in when it is
 * empty.
 */
import type { ConversationMessage } from "@riziro/shared/messages";
import { useAtomValue } from "jotai";
import { CircleAlert, CornerDownRight, MessageSquare, User } from "lucide-react";
import type { ReactNode } from "react";
import { knownModelsAtom } from "../../state/channels/channel-list";
import { ProviderLogo } from "../../controls/channels/provider-logo";
import { userAvatarAtom } from "../../state/user-profile";
import { UserAvatar } from "../../ui/user-avatar";
import { messagePreview, type Previewed } from "./message-preview";

/** As much of a message as it takes to name it in a list. Its `content` may be only the beginning. */
export type ListedMessage = Pick<ConversationMessage, "id" | "model"> & Previewed & { isRelayed?: true };

/** Who has said it, and two lines of what: its beginning, unless `children` show another part. */
export function MessageLine({ message, children }: { message: ListedMessage; children?: ReactNode }) {
  // Only null or undefined falls back to the preview. An empty string given as `children` is kept
  // and leads to the placeholder.
  const text = children ?? messagePreview(message);
  const isQuestion = message.role === "user";
  return (
    <div className="flex gap-2 text-caption">
      <span className="mt-px flex shrink-0 text-muted-foreground *:size-4">
        {message.isRelayed ? (
          <CornerDownRight aria-label="转来的消息" />
        ) : isQuestion ? (
          <AskerIcon />
        ) : (
          <ReplyIcon message={message} />
        )}
      </span>
      <span className={`line-clamp-2 min-w-0 wrap-anywhere ${text && isQuestion ? "" : "text-muted-foreground"}`}>
        {text || (isQuestion ? "(空消息)" : "(空回复)")}
      </span>
    </div>
  );
}

function AskerIcon() {
  const avatar = useAtomValue(userAvatarAtom);
  return avatar ? <UserAvatar avatar={avatar} size={16} /> : <User aria-label="你" />;
}

/**
 * A failure goes before the model's logo. A reply whose model is missing or not among the known
 * ones gets a plain message icon.
 */
function ReplyIcon({ message: { model, error } }: { message: ListedMessage }) {
  const known = useAtomValue(knownModelsAtom).get(model ?? "");
  if (error) return <CircleAlert aria-label="出错了" className="text-danger" />;
  return known ? <ProviderLogo provider={known.provider} /> : <MessageSquare aria-hidden />;
}
