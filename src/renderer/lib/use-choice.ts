import { useRef, useState } from "react";
import { useAction } from "./use-action";

/**
 * For a control that shows a choice at once, and saves it then: what is chosen while another choice is being saved is
 * saved next, and of several only the last one. `unsaved` is what the control shows meanwhile.
 */
export function useChoice<Value>(
  failure: string,
  save: (value: Value) => Promise<void>,
): { choose: (value: Value) => void; unsaved: Value | undefined } {
  const waiting = useRef<{ value: Value }>(undefined);
  const [unsaved, setUnsaved] = useState<{ value: Value }>();

  const { run } = useAction(failure, async () => {
    try {
      while (waiting.current) {
        const { value } = waiting.current;
        waiting.current = undefined;
        await save(value).catch((error: unknown) => {
          if (!waiting.current) throw error;
        });
      }
    } finally {
      setUnsaved(undefined);
    }
  });
  return {
    choose(value) {
      waiting.current = { value };
      setUnsaved({ value });
      run();
    },
    unsaved: unsaved?.value,
  };
}
