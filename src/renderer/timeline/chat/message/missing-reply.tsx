import type { ConversationMessage } from "@riziro/shared/messages";
import { Button } from "../../../ui/button";
import type { MessageActions } from "./message-actions";

interface MissingReplyProps {
  question: ConversationMessage | undefined;
  actions: MessageActions;
  /** Why there is none. */
  children: string;
}

/** Stands where a reply would, and offers to ask again. */
export function MissingReply({ question, actions: { onResend }, children }: MissingReplyProps) {
  return (
    <div className="flex min-h-7 items-center gap-3 text-control text-muted-foreground">
      <span>{children}</span>
      {question && onResend && (
        <Button size="small" onClick={() => onResend(question)}>
          重新发送
        </Button>
      )}
    </div>
  );
}
