import { useSetAtom } from "jotai";
import { focusHome } from "../../state/keys";
import { useCreateSession } from "../../state";
import { listViewAtom } from "./sidebar-atoms";

/** Creates a conversation to write in at once, and shows the list in which it stands. */
export function useNewConversation(): () => void {
  const setView = useSetAtom(listViewAtom);
  const { createChat } = useCreateSession();
  return () => {
    setView("current");
    const focused = document.activeElement;
    // Not for whoever has gone on to something else meanwhile.
    void createChat().then(
      (id) => id && requestAnimationFrame(() => document.activeElement === focused && focusHome()),
    );
  };
}
