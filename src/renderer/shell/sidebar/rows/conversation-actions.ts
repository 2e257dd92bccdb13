/*
 * Gives components a stable set of actions on chat conversations, each of which asks the host and
 * then brings the local list into line with the answer. Every request that changes the list is
 * tied to the core that was current beforehand, so an answer that arrives after a switch does not
 * touch the list of another core. Deletion takes two steps: askToDelete stores a pending question,
 * and remove carries it out.
 */
import type { ConversationMeta } from "@riziro/shared/messages";
import { useStore } from "jotai";
import { useMemo } from "react";
import { toast } from "sonner";
import { modelOf } from "../../../conversation/chat";
import { forgetDraftAttachments } from "../../../attachments";
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import { closeTabsOf, conversationsAtom, markCore, type Store } from "../../../state";
import { pendingDeletionAtom, regeneratingTitleIdsAtom, type PendingDeletion } from "../sidebar-atoms";

/** What the user does with a conversation besides reading it. The host tells every window of the change. */
export function useConversationActions() {
  const store = useStore();
  // The object keeps its identity as long as the store does, so it can be passed on without
  // causing renders.
  return useMemo(
    () => ({
      togglePin: (id: string) => change(store, "置顶状态没能保存", () => desktopAPI.togglePinConversation(id)),
      toggleArchive: (id: string) => change(store, "归档状态没能保存", () => desktopAPI.toggleArchiveConversation(id)),
      async regenerateTitle(id: string) {
        // Without a model both ids go out as undefined, and the host receives the conversation id
        // alone.
        const model = modelOf(store, id);
        store.set(regeneratingTitleIdsAtom, (ids) => [...ids, id]);
        await change(store, "标题没能重新生成", () =>
          desktopAPI.regenerateConversationTitle(id, model?.channelId, model?.modelId),
        );
        // Reached after a failure too, since change reports errors instead of throwing them.
        store.set(regeneratingTitleIdsAtom, (ids) => ids.filter((each) => each !== id));
      },
      askToDelete(id: string) {
        const conversation = store.get(conversationsAtom).find((each) => each.id === id);
        // An id that is no longer in the list asks nothing. The mark is taken now, so a switch of
        // core while the question is open is noticed.
        if (conversation) store.set(pendingDeletionAtom, { ...conversation, isSameCore: markCore(store) });
      },
      remove: (deletion: PendingDeletion) => remove(store, deletion),
    }),
    [store],
  );
}

async function change(store: Store, failure: string, request: () => Promise<ConversationMeta | null>): Promise<void> {
  // Must come before the request, or it would mark the core that is current when the answer
  // arrives.
  const isCurrent = markCore(store);
  try {
    const changed = await request();
    // Null leaves the list as it is.
    if (!changed || !isCurrent()) return;
    store.set(conversationsAtom, (list) => list.map((each) => (each.id === changed.id ? changed : each)));
  } catch (error) {
    report(failure, error);
  }
}

async function remove(store: Store, { id, isSameCore }: PendingDeletion): Promise<void> {
  // Checked before sending, because the id belongs to the core on which the question was asked.
  if (!isSameCore()) {
    toast.error("Core 已切换，未发送删除操作");
    return;
  }
  try {
    await desktopAPI.deleteConversation(id);
    // The conversation is gone by now whatever the core, so its draft attachments go before the
    // second check.
    forgetDraftAttachments(id);
    if (!isSameCore()) return;
    store.set(conversationsAtom, (list) => list.filter((each) => each.id !== id));
    closeTabsOf(store, [id]);
  } catch (error) {
    // After a switch the failure concerns a list that is no longer shown, and it is passed over in
    // silence.
    if (isSameCore()) report("删除对话失败", error);
  }
}

function report(failure: string, error: unknown): void {
  console.error(`[侧边栏] ${failure}`, error);
  toast.error(failure, { description: failureText(error) });
}
