import { MENTIONS_DRAG_TYPE, mentionsIn } from "@riziro/shared/quotes";
import { asFolder } from "../../../lib/paths";
import { toast } from "../../../lib/toast";
import type { Store } from "../../../state";
import { addToComposer, agentStateOf } from "../../../state/agents";
import { agentTrayOf } from "../sending/agent-message";

/** Files and sessions that are dragged from their lists become chips. */
export const mentionDrops = (store: Store, sessionId: string) => ({
  type: MENTIONS_DRAG_TYPE,
  hint: "松开以引用",
  onDrop(tokens: string): void {
    for (const { mention } of mentionsIn(tokens)) {
      const refusal = mention.kind === "session" && refusalOf(store, sessionId, mention.id);
      if (refusal) toast.warning(refusal);
      else addToComposer(store, sessionId, { mention });
    }
  },
});

/** A folder that the session was given stands in the message that it is for. */
export const mentionFolder = (store: Store, sessionId: string) => (path: string) =>
  addToComposer(store, sessionId, { mention: { kind: "file", id: asFolder(path) } });

/** Files go along with the next message. */
export const takeFiles = (store: Store, sessionId: string) => (files: File[], folders: File[]) =>
  agentTrayOf(sessionId).add(files, folders, mentionFolder(store, sessionId));

/** The host would tell the agent nothing of these. */
function refusalOf(store: Store, sessionId: string, otherId: string): string | undefined {
  const [own, other] = [sessionId, otherId].map((id) => store.get(agentStateOf(id).record));
  if (otherId === sessionId) return "不能引用当前会话";
  if (other?.archived) return "不能引用已归档的会话";
  return other?.workspaceId === own?.workspaceId ? undefined : "只能引用同一工作区里的会话";
}
