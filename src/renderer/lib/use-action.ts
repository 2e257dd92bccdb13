import { useCallback, useRef, useState } from "react";
import { failureText } from "./failure-text";
import { toast } from "./toast";

/**
 * What a control does when the user uses it: one run at a time, `isBusy` meanwhile, and a notice with the host's own
 * words when it fails. `failure` says in the user's words what did not work. Where the control stands in each row of a
 * list, `subjectOf` tells whose it is: nobody waits for one row before they use the next.
 */
export function useAction<Arguments extends unknown[]>(
  failure: string,
  action: (...args: Arguments) => Promise<void>,
  subjectOf: (...args: Arguments) => string = () => "",
): { run: (...args: Arguments) => void; isBusy: boolean; isBusyWith: (subject: string) => boolean } {
  const [busy, setBusy] = useState<readonly string[]>([]);
  const running = useRef(new Set<string>());

  const run = useCallback(
    async (...args: Arguments) => {
      const subject = subjectOf(...args);
      if (running.current.has(subject)) return;
      running.current.add(subject);
      setBusy([...running.current]);
      try {
        await action(...args);
      } catch (error) {
        // In the log it can still be read when the notice is gone.
        console.error(`[操作] ${failure}:`, error);
        toast.error(failure, { description: failureText(error) });
      } finally {
        running.current.delete(subject);
        setBusy([...running.current]);
      }
    },
    [action, failure, subjectOf],
  );
  return {
    run: (...args) => void run(...args),
    isBusy: busy.length > 0,
    isBusyWith: (subject) => busy.includes(subject),
  };
}
