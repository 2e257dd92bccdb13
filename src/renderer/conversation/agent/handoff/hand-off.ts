/*
 * Moves a conversation into a fresh session that starts from a handoff document. handOff has the
 * host create the session, registers it, queues the first message and then opens it. Two atoms
 * hold session ids, one for offers dismissed and one for handoffs under way, and the card reads
 * both.
 */
import { atom, type PrimitiveAtom } from "jotai";
import { desktopAPI } from "../../../lib/desktop-api";
import { failureText } from "../../../lib/failure-text";
import { notePlace } from "../../../lib/hands";
import { toast } from "../../../lib/toast";
import { markCore, openSession, type Store } from "../../../state";
import { sendWhenReady, showAgentSession } from "../../../state/agents";
import { buildHandoffInstruction } from "./suggestion";

type SessionSetAtom = PrimitiveAtom<ReadonlySet<string>>;

export const handoffDismissedSessionsAtom: SessionSetAtom = atom<ReadonlySet<string>>(new Set<string>());
/** Not the card's own state: the person may look at another tab while the document is written. */
export const handingOffSessionsAtom: SessionSetAtom = atom<ReadonlySet<string>>(new Set<string>());

export function dismissHandoff(store: Store, sessionId: string): void {
  // A new set is stored, since changing the old one in place would leave the atom's value
  // identical and its readers unaware.
  store.set(handoffDismissedSessionsAtom, (ids) => new Set([...ids, sessionId]));
}

export async function handOff(store: Store, sessionId: string): Promise<void> {
  // A second call for the same session ends here; other sessions can be handed off at the same
  // time.
  if (store.get(handingOffSessionsAtom).has(sessionId)) return;
  store.set(handingOffSessionsAtom, (ids) => new Set([...ids, sessionId]));
  // Both are taken before the wait, so they reflect the moment of the call and not the state after
  // the document was written.
  const [place, isSameCore] = [notePlace(), markCore(store)];
  try {
    const handoff = await desktopAPI.createAgentHandoffSession(sessionId);
    // Even on this early return the finally block takes the session off the list.
    if (!handoff || !isSameCore()) return;
    const { session, handoffDir, handoffSource } = handoff;
    showAgentSession(store, session);
    // Reached only after the host has created the session, so a failed creation leaves the offer
    // in place for another try.
    dismissHandoff(store, sessionId);
    const message = buildHandoffInstruction(handoff);
    sendWhenReady(store, { sessionId: session.id, message, additionalDirectories: [handoffDir] });
    await openSession(store, { type: "agent", sessionId: session.id, title: session.title }, place);
    if (handoffSource === "transcript") toast.warning("交接文档由转录自动生成（模型撰写未成功），建议先核对内容");
  } catch (error) {
    console.error("[会话交接] 创建交接会话失败:", error);
    toast.error("交接失败，请重试", { description: failureText(error) });
  } finally {
    store.set(handingOffSessionsAtom, (ids) => new Set([...ids].filter((id) => id !== sessionId)));
  }
}
