import { appModeAtom, createSession, type Store } from "../../state";
import { focusHome } from "../../state/keys";
import { listViewAtom } from "./sidebar-atoms";

/** Creates a session of the window's mode to write in at once, and shows the list in which it will stand. */
export async function newSession(store: Store, workspaceId?: string): Promise<void> {
  store.set(listViewAtom, "current");
  const focused = document.activeElement;
  const id = await createSession(store, store.get(appModeAtom), { workspaceId });
  // Not for whoever has gone on to something else meanwhile.
  if (id) requestAnimationFrame(() => document.activeElement === focused && focusHome());
}
