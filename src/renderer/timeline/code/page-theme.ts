import { useSyncExternalStore } from "react";

const root = document.documentElement;

function subscribe(changed: () => void): () => void {
  const changes = new MutationObserver(changed);
  changes.observe(root, { attributeFilter: ["class"] });
  return () => changes.disconnect();
}

/** Whether the page is dark, for what brings colours of its own. */
export function useIsDark(): boolean {
  return useSyncExternalStore(subscribe, () => root.classList.contains("dark"));
}
