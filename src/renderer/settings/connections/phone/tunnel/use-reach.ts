import { useEffect, useState } from "react";
import { desktopAPI } from "../../../../lib/desktop-api";

const PATIENCE_MS = 10_000;
const PAUSE_MS = 1500;

type Reach = "asking" | "reached" | "unreached";

/**
 * That the tunnel program runs says little: its server can refuse it, or be closed to phones. So the way of a phone is
 * gone from the public address on, as often as a start may need.
 */
export function useReach(pid: number | null): { reach: Reach; askAgain(): void } {
  const [attempt, setAttempt] = useState(0);
  const [known, setKnown] = useState<{ of: string; reach: Reach }>();
  const current = `${pid} ${attempt}`;

  useEffect(() => {
    if (pid === null) return;
    let isCurrent = true;
    const settle = (reach: Reach) => isCurrent && setKnown({ of: current, reach });
    void (async () => {
      const end = Date.now() + PATIENCE_MS;
      while (isCurrent && Date.now() < end) {
        const isThere = await desktopAPI.remoteFrp("test").then(
          () => true,
          () => false,
        );
        if (isThere) return settle("reached");
        await new Promise((resolve) => setTimeout(resolve, PAUSE_MS));
      }
      settle("unreached");
    })();
    return () => {
      isCurrent = false;
    };
  }, [pid, current]);

  return {
    reach: known?.of === current ? known.reach : "asking",
    askAgain: () => setAttempt((before) => before + 1),
  };
}
