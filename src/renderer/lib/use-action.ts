import { useCallback, useRef, useState } from "react";
import { failureText } from "./failure-text";
import { toast } from "./toast";

/**
 * What a control does when the user uses it: one run at a time, `isBusy` meanwhile, and a notice with the host's own
 * words when it fails. `failure` says in the user's words what did not work.
 */
export function useAction<Arguments extends unknown[]>(
  failure: string,
  action: (...args: Arguments) => Promise<void>,
): { run: (...args: Arguments) => void; isBusy: boolean } {
  const [isBusy, setIsBusy] = useState(false);
  const isRunning = useRef(false);

  const run = useCallback(
    async (...args: Arguments) => {
      if (isRunning.current) return;
      isRunning.current = true;
      setIsBusy(true);
      try {
        await action(...args);
      } catch (error) {
        // In the log it can still be read when the notice is gone.
        console.error(`[操作] ${failure}:`, error);
        toast.error(failure, { description: failureText(error) });
      } finally {
        isRunning.current = false;
        setIsBusy(false);
      }
    },
    [action, failure],
  );
  return { run: (...args) => void run(...args), isBusy };
}
