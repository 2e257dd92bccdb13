import { useStore } from "jotai";
import { useEffect } from "react";
import { followReplies } from "./live-replies";

/** Shows nothing; while it is there the window hears every reply that is written for it. */
export function LiveReplies() {
  const store = useStore();
  useEffect(() => followReplies(store), [store]);
  return null;
}
