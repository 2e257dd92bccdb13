/*
 * Saves unsent text when its session is deleted elsewhere. isWrittenHere tells which tabs hold
 * such text, and rescueDraft moves it into a new session that takes over the tab's place. Sessions
 * deleted through deletingHere are left out, so their text goes with them.
 */
import { flushSync } from "react-dom";
import { desktopAPI } from "../../lib/desktop-api";
import { wordIsWritten } from "../../lib/hands";
import { goOnWriting } from "../../lib/keys-without-place";
import { toast } from "../../lib/toast";
import { showAgentSession } from "../agents/session-list";
import type { Store } from "../core-target/core-target-atoms";
import { findHome } from "../keys/navigation/marks";
import { activeTabIdAtom, tabsAtom } from "../tabs/tab-atoms";
import type { SessionType, TabRecord } from "../tabs/tab-record";
import { activateTab } from "./activate-tab";
import { askForAgentSession } from "./create-session";
import { conversationsAtom, draftsAtoms } from "./session-atoms";

/** What this window itself deletes: whoever does that has seen what was written there. */
const deletedHere = new Set<string>();

export async function deletingHere(ids: readonly string[], remove: () => Promise<void>): Promise<void> {
  // Marked before the removal starts, since the changed list can arrive while it still runs. Only
  // a failure takes the marks back.
  for (const id of ids) deletedHere.add(id);
  try {
    await remove();
  } catch (error) {
    for (const id of ids) deletedHere.delete(id);
    throw error;
  }
}

/** Whether somebody is writing in this window to a session that was deleted elsewhere. */
export function isWrittenHere(store: Store, type: SessionType, id: string): boolean {
  const hasTab = store.get(tabsAtom).some((tab) => tab.id === id && tab.type === type);
  // Text of nothing but spaces does not count as written.
  return hasTab && !deletedHere.has(id) && (store.get(draftsAtoms[type]).get(id) ?? "").trim() !== "";
}

const rescued = new Set<string>();

/**
 * A new session takes the place of a deleted one, with what was being written. The old tab takes every key until then;
 * `close` ends it.
 */
export async function rescueDraft(
  store: Store,
  type: SessionType,
  { id, title }: TabRecord,
  close: () => void,
): Promise<void> {
  // The list can change again while the new session is being created; a second run would create
  // another one for the same text.
  if (rescued.has(id)) return;
  rescued.add(id);
  const draftsAtom = draftsAtoms[type];
  // The field gives what was typed last when it goes.
  const takeText = () => store.get(draftsAtom).get(id) ?? "";
  try {
    const session = await create(store, type);
    await wordIsWritten();
    const next = { id: session.id, type, sessionId: session.id, title: session.title };
    const isInFront = store.get(activeTabIdAtom) === id;
    const hadFocus = document.activeElement?.closest("[data-tab-view]") != null;
    // Rendered at once, so that the old field is gone and has handed over its last text before
    // takeText reads it below.
    flushSync(() => {
      // The new tab goes directly before the old one: [x, old] becomes [x, new, old], and close
      // then leaves [x, new].
      store.set(tabsAtom, (tabs) => tabs.flatMap((each) => (each.id === id ? [next, each] : [each])));
      if (isInFront) activateTab(store, next);
      close();
    });
    store.set(draftsAtom, (drafts) => new Map([...drafts, [next.id, takeText()]]));
    // The cursor follows only if the old tab was in front and the focus was inside a tab's view.
    const home = isInFront && hadFocus && findHome();
    if (home) goOnWriting(home);
    toast.info(`「${title}」已被删除`, { description: "没有发出的文字移到了新的会话里。" });
  } catch (error) {
    console.error("[草稿] 没能移到新的会话:", error);
    // Here too the tab closes before the text is read, so the copy includes what was typed last.
    flushSync(close);
    const text = takeText();
    toast.error(`「${title}」已被删除，没有发出的内容还没有地方放`, {
      duration: Infinity,
      action: { label: "复制内容", onClick: () => void navigator.clipboard.writeText(text) },
    });
  } finally {
    rescued.delete(id);
    // Comes last on both ways, after the text has been read: the old draft would otherwise stay
    // under a deleted id.
    store.set(draftsAtom, (drafts) => new Map([...drafts].filter(([each]) => each !== id)));
  }
}

async function create(store: Store, type: SessionType): Promise<{ id: string; title: string }> {
  if (type === "agent") {
    const session = await askForAgentSession(store);
    showAgentSession(store, session);
    return session;
  }
  const conversation = await desktopAPI.createConversation();
  store.set(conversationsAtom, (list) => [conversation, ...list.filter(({ id }) => id !== conversation.id)]);
  return conversation;
}
