import { atom, type WritableAtom } from "jotai";
import { useMemo } from "react";
import { chatDraftsAtom, type Store } from "../../shell/state";

/** What has been written and not sent, as Markdown. */
export type DraftAtom = WritableAtom<string, [text: string], void>;

export function useChatDraft(conversationId: string): DraftAtom {
  return useMemo(
    () =>
      atom(
        (get) => get(chatDraftsAtom).get(conversationId) ?? "",
        (get, set, text: string) => {
          const drafts = new Map(get(chatDraftsAtom));
          if ((drafts.get(conversationId) ?? "") === text) return;
          if (text) drafts.set(conversationId, text);
          else drafts.delete(conversationId);
          set(chatDraftsAtom, drafts);
        },
      ),
    [conversationId],
  );
}

/** A message that was refused returns, in front of what has been written since. */
export function putBack(store: Store, draft: DraftAtom, text: string): void {
  store.set(draft, [text, store.get(draft)].filter(Boolean).join("\n\n"));
}
