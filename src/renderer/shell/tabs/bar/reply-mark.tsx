import { useAtomValue } from "jotai";
import { selectAtom } from "jotai/utils";
import { useMemo } from "react";
import { replyAtomOf } from "../../../conversation";

/** A pulsing dot for as long as a model writes in the conversation. */
export function ReplyMark({ conversationId }: { conversationId: string }) {
  const isReplying = useAtomValue(
    useMemo(() => selectAtom(replyAtomOf(conversationId), (reply) => reply?.streaming ?? false), [conversationId]),
  );
  if (!isReplying) return null;
  return <span role="img" aria-label="正在回复" className="size-1.5 shrink-0 animate-pulse rounded-full bg-primary" />;
}
