import { useSetAtom } from "jotai";
import { useCreateSession } from "../state";
import { listViewAtom } from "./sidebar-atoms";

/** Creates a conversation and shows the list in which it stands. */
export function useNewConversation(): () => void {
  const setView = useSetAtom(listViewAtom);
  const { createChat } = useCreateSession();
  return () => {
    setView("current");
    void createChat();
  };
}
