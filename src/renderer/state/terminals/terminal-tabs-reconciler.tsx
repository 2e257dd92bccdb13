import { useStore } from "jotai";
import { useEffect } from "react";
import { findTerminals } from "./find-terminals";

/** Shows nothing. After a reload every shell that still runs has its tab again, so that none runs unseen. */
export function TerminalTabsReconciler() {
  const store = useStore();
  useEffect(() => findTerminals(store), [store]);
  return null;
}
