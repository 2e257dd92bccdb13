import { useEffect } from "react";
import { sayAloud } from "../lib/say-aloud";

/** Somebody who is still writing hears their letters. */
const PAUSE_MS = 500;

/** What stands in the place of results. Who listens would else go on waiting for them. */
export function FoundNothing({ children }: { children: string }) {
  useEffect(() => {
    const pause = setTimeout(() => sayAloud(children), PAUSE_MS);
    return () => clearTimeout(pause);
  }, [children]);
  return children;
}
