import { useStore } from "jotai";
import { useEffect, useRef, type ReactNode } from "react";
import { onNavigation } from "../../state/keys";
import { activeTabIdAtom } from "../../state";
import { sidebarCollapsedAtom } from "./sidebar-atoms";

const priority = 30;

/** The list in a narrow window. It goes when a conversation is chosen, with Escape, and with a click beside it. */
export function ListDrawer({ children }: { children: ReactNode }) {
  const store = useStore();
  const panel = useRef<HTMLDivElement>(null);
  useEffect(() => {
    // What had the focus lies behind it now.
    panel.current?.querySelector("button")?.focus();
    const close = () => store.set(sidebarCollapsedAtom, true);
    const releases = [
      store.sub(activeTabIdAtom, close),
      onNavigation((command) => {
        if (command === "back") close();
        return false; // the focus goes home as ever
      }, priority),
    ];
    return () => releases.forEach((release) => release());
  }, [store]);

  return (
    <div className="fixed inset-y-0 right-0 left-12 z-40 flex">
      <div ref={panel} className="flex w-72 max-w-4/5 flex-col border-l border-border solid-background">
        {children}
      </div>
      <div className="flex-1 animate-appear bg-scrim" onClick={() => store.set(sidebarCollapsedAtom, true)} />
    </div>
  );
}
