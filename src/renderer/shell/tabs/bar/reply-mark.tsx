import { atom, useAtomValue } from "jotai";
import { chatStateOf, chatStates } from "../../../conversation/chat";
import { tabsAtom } from "../../../state";

const neverAtom = atom(false);

/** A pulsing dot for as long as a model writes in the conversation. */
export function ReplyMark({ conversationId }: { conversationId: string }) {
  const hasTab = useAtomValue(tabsAtom).some(({ sessionId }) => sessionId === conversationId);
  // A row that only scrolls by gets no state. A reply goes on after its tab was closed.
  const state = hasTab ? chatStateOf(conversationId) : chatStates.get(conversationId);
  const isReplying = useAtomValue(state?.isReplying ?? neverAtom);
  if (!isReplying) return null;
  return <span role="img" aria-label="正在回复" className="size-1.5 shrink-0 animate-pulse rounded-full bg-primary" />;
}
