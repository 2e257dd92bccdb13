import { atom } from "jotai";
import type { Store } from "../../../state";
import { agentStateOf, pendingAgentMessagesAtom, type PendingAgentMessage } from "../../../state/agents";
import { bindingAtomOf, type BindingStatus } from "../binding";
import { newMessage, returnToComposer } from "./agent-message";
import { sendDraft, submitAgentMessage } from "./send-draft";

/**
 * Sends what other views have left for agents, each message once, as soon as it can go. Their sessions need not be shown:
 * the window may stand on a page that the person does not want to leave yet. Returns the end of it.
 */
export function sendPending(store: Store): () => void {
  const readyAtom = atom((get) =>
    get(pendingAgentMessagesAtom).flatMap((pending) => {
      const { status } = get(bindingAtomOf(pending.sessionId));
      // Instructions wait until they can be sent. What the person has written is theirs to keep.
      const canLeave = status === "ok" || (status && isPersons(pending));
      return canLeave && get(agentStateOf(pending.sessionId).record) ? [{ pending, status }] : [];
    }),
  );
  function send(): void {
    const [next] = store.get(readyAtom);
    if (!next) return;
    // What is ready besides follows, since this changes the list.
    store.set(pendingAgentMessagesAtom, (waiting) => waiting.filter((each) => each !== next.pending));
    void sendOne(store, next.pending, next.status);
  }
  const release = store.sub(readyAtom, send);
  send();
  return release;
}

const isPersons = ({ message: _, sessionId: __, ...more }: PendingAgentMessage) => Object.keys(more).length === 0;

async function sendOne(store: Store, pending: PendingAgentMessage, status: BindingStatus): Promise<void> {
  const { message: text, sessionId, ...more } = pending;
  const message = { ...newMessage(text), ...more };
  if (status !== "ok") return returnToComposer(store, sessionId, message);
  // The files of the person's own message lie in the draft.
  if (isPersons(pending)) return sendDraft(store, sessionId, text);
  if (!(await submitAgentMessage(store, sessionId, message))) returnToComposer(store, sessionId, message);
}
