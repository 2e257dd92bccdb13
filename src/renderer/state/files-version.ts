import { useEffect, useState } from "react";
import { desktopAPI } from "../lib/desktop-api";

const PAUSE_MS = 1000;

/** Counts the host's notices, at most one a second. A return to the window counts too: not every folder is watched. */
export function useFilesVersion(): number {
  const [version, setVersion] = useState(0);
  useEffect(() => {
    let pause: number | undefined;
    let isDue = false;
    function changed(): void {
      isDue = pause !== undefined;
      if (isDue) return;
      setVersion((before) => before + 1);
      pause = window.setTimeout(() => {
        pause = undefined;
        if (isDue) changed();
      }, PAUSE_MS);
    }
    const unsubscribe = desktopAPI.onWorkspaceFilesChanged(changed);
    window.addEventListener("focus", changed);
    return () => {
      clearTimeout(pause);
      unsubscribe();
      window.removeEventListener("focus", changed);
    };
  }, []);
  return version;
}
