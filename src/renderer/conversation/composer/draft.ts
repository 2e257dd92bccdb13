import { atom, type PrimitiveAtom, type WritableAtom } from "jotai";
import { useMemo } from "react";
import type { Store } from "../../state";

/** What has been written and not sent, as Markdown. */
export type DraftAtom = WritableAtom<string, [text: string], void>;

type DraftsAtom = PrimitiveAtom<ReadonlyMap<string, string>>;

/** The draft of one conversation or session, among all of its kind. */
export const draftAtomOf = (draftsAtom: DraftsAtom, id: string): DraftAtom =>
  atom(
    (get) => get(draftsAtom).get(id) ?? "",
    (get, set, text: string) => {
      const drafts = new Map(get(draftsAtom));
      if ((drafts.get(id) ?? "") === text) return;
      if (text) drafts.set(id, text);
      else drafts.delete(id);
      set(draftsAtom, drafts);
    },
  );

export const useDraft = (draftsAtom: DraftsAtom, id: string) =>
  useMemo(() => draftAtomOf(draftsAtom, id), [draftsAtom, id]);

/** A message that was refused returns, in front of what has been written since. */
export function putBack(store: Store, draft: DraftAtom, text: string): void {
  store.set(draft, [text, store.get(draft)].filter(Boolean).join("\n\n"));
}
