import { draftTrayOf } from "../../attachments";
import { agentTrayOf } from "../../conversation/agent";
import { appModeAtom, createSession, type SessionType, type Store } from "../../state";
import { focusHome } from "../../state/keys";
import { listViewAtom } from "./sidebar-atoms";

/** For a new session: an empty one with files that the person has put there is taken. */
export const hasFiles = (type: SessionType) => (id: string) =>
  (type === "agent" ? agentTrayOf : draftTrayOf)(id).entries().length > 0;

/** Creates a session of the window's mode to write in at once, and shows the list in which it will stand. */
export async function newSession(store: Store, workspaceId?: string): Promise<void> {
  store.set(listViewAtom, "current");
  const focused = document.activeElement;
  const mode = store.get(appModeAtom);
  const id = await createSession(store, mode, { workspaceId, isTaken: hasFiles(mode) });
  // Not for whoever has gone on to something else meanwhile.
  if (id) requestAnimationFrame(() => document.activeElement === focused && focusHome());
}
