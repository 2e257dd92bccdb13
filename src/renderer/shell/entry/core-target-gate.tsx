import { useEffect, useState, type ReactNode } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { waitForCoreTargetStartup } from "./core-target-startup";

/** Holds its children back while a remote Core is being restored, so that none of them loads data from the wrong one. */
export function CoreTargetGate({ children }: { children: ReactNode }) {
  const [isOpen, setIsOpen] = useState(false);

  useEffect(() => {
    const removal = new AbortController();
    void waitForCoreTargetStartup(desktopAPI, { signal: removal.signal }).then(() => {
      if (!removal.signal.aborted) setIsOpen(true);
    });
    return () => removal.abort();
  }, []);

  return isOpen && children;
}
