import { branchTo } from "@riziro/shared/conversations";
import { useAtomValue, useStore } from "jotai";
import { useEffect, useMemo } from "react";
import { desktopAPI } from "../../../lib/desktop-api";
import type { ListedMessage } from "../../../timeline/one-line/message-line";
import type { Store } from "../../../state";
import { chatStateOf } from "../state/chat-state";
import type { LoadedBranch } from "../state/loaded-branch";

/** Opening a conversation comes first, and whoever only passes through it needs no outline. */
const READ_DELAY_MS = 500;

/**
 * What lies before the loaded messages; undefined when the outline is one of another branch. What a message hangs
 * under never changes, so an outline that names the parent of the first one is right up to there.
 */
function before({ messages, hasMore }: LoadedBranch, outline: readonly ListedMessage[]) {
  if (!hasMore) return [];
  const end = outline.findIndex(({ id }) => id === messages[0]?.parentId) + 1;
  return end > 0 ? outline.slice(0, end) : undefined;
}

/** The beginnings of the messages that are not loaded, oldest first. The host is asked once for a branch. */
export async function readUnloaded(store: Store, conversationId: string): Promise<ListedMessage[]> {
  const state = chatStateOf(conversationId);
  const branch = store.get(state.branch);
  const known = branch ? before(branch, store.get(state.outline)) : [];
  if (known) return known;
  const { nodes } = await desktopAPI.getBranchTree(conversationId);
  const path = branchTo(new Map(Object.entries(nodes)), store.get(state.branch)?.messages[0]?.parentId ?? "");
  const outline = path.map(({ id, role, preview }) => ({ id, role, content: preview }));
  store.set(state.outline, outline);
  return outline;
}

/** Every message of the active branch; none until all are known, for a round's number would be wrong. */
export function useNavigationItems(conversationId: string): readonly ListedMessage[] {
  const store = useStore();
  const state = chatStateOf(conversationId);
  const branch = useAtomValue(state.branch);
  const messages = useAtomValue(state.messages);
  const outline = useAtomValue(state.outline);
  const excerpt = useAtomValue(state.excerpt);
  const unloaded = useMemo(() => (branch ? before(branch, outline) : []), [branch, outline]);
  const isMissing = unloaded === undefined;

  useEffect(() => {
    if (!isMissing) return;
    const wait = setTimeout(() => {
      readUnloaded(store, conversationId).catch((error: unknown) => console.error("[消息导航] 读取失败:", error));
    }, READ_DELAY_MS);
    return () => clearTimeout(wait);
  }, [store, conversationId, isMissing, branch]);

  return useMemo(() => {
    if (!unloaded || !messages) return [];
    const shown = new Map(excerpt?.messages.map((message) => [message.id, message]));
    return [...unloaded.map((item) => shown.get(item.id) ?? item), ...messages];
  }, [unloaded, messages, excerpt]);
}
