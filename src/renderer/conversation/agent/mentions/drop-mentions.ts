import { MENTIONS_DRAG_TYPE, mentionsIn } from "@riziro/shared/quotes";
import { toast } from "sonner";
import type { Store } from "../../../state";
import { addToComposer } from "../../../state/agents";

/** Files and sessions that are dragged from their lists become chips. */
export const mentionDrops = (store: Store, sessionId: string) => ({
  type: MENTIONS_DRAG_TYPE,
  hint: "松开以引用",
  onDrop(tokens: string): void {
    for (const { mention } of mentionsIn(tokens)) {
      if (mention.kind === "session" && mention.id === sessionId) toast.warning("不能引用当前会话");
      else addToComposer(store, sessionId, { mention });
    }
  },
});
