import { useStore } from "jotai";
import { focusHome } from "../../state/keys";
import { appModeAtom, createSession } from "../../state";
import { listViewAtom } from "./sidebar-atoms";

/** Creates a session of the window's mode to write in at once, and shows the list in which it will stand. */
export function useNewSession(workspaceId?: string): () => void {
  const store = useStore();
  return () => {
    store.set(listViewAtom, "current");
    const focused = document.activeElement;
    // Not for whoever has gone on to something else meanwhile.
    void createSession(store, store.get(appModeAtom), { workspaceId }).then(
      (id) => id && requestAnimationFrame(() => document.activeElement === focused && focusHome()),
    );
  };
}
