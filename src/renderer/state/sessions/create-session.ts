import { useStore } from "jotai";
import { useMemo } from "react";
import { toast } from "sonner";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import { markCore, type Store } from "../core-target/core-target-atoms";
import { openSession } from "./open-session";
import { conversationsAtom } from "./session-atoms";

/** Creates sessions and opens them. The answer is the new id, or nothing when it did not come to that. */
export function useCreateSession() {
  const store = useStore();
  return useMemo(() => ({ createChat: () => createChat(store) }), [store]);
}

async function createChat(store: Store): Promise<string | undefined> {
  const isCurrent = markCore(store);
  try {
    const conversation = await desktopAPI.createConversation();
    if (!isCurrent()) return undefined;
    const { id, title } = conversation;
    store.set(conversationsAtom, (list) => [conversation, ...list.filter((each) => each.id !== id)]);
    return (await openSession(store, { type: "chat", sessionId: id, title })) === "local" ? id : undefined;
  } catch (error) {
    console.error("[创建会话] 创建 Chat 对话失败:", error);
    toast.error(failureText(error, "创建 Chat 对话失败，请重试"));
    return undefined;
  }
}
