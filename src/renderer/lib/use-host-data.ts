import { useEffect, useMemo, useRef, useState } from "react";
import { failureText } from "./failure-text";
import { followHost } from "./follow-host";
import type { Reading } from "./outdated-answers";

interface HostData<Value> {
  /** Null until it has been read. What was read before stays while it is read again. */
  value: Value | null;
  /** Why it could not be read, in the host's own words. */
  failure: string | null;
  isLoading: boolean;
  reload(): void;
  /** For who has just got a newer one from the host. */
  show(value: Value): void;
}

/**
 * What a view reads from the host while it is there. `load` must stay the same function, as those of `desktopAPI` do. Where it
 * is none of those itself, `asks` says which of them it calls: what any window changes of their answers is seen here.
 */
export function useHostData<Value>(
  name: string,
  load: () => Promise<Value>,
  ...asks: readonly Reading[]
): HostData<Value> {
  const [state, setState] = useState<Pick<HostData<Value>, "value" | "failure" | "isLoading">>({
    value: null,
    failure: null,
    isLoading: true,
  });
  const asked = useRef(asks);
  const source = useRef<{ take(value: Value): void; reload(): void }>(null);

  useEffect(
    () =>
      followHost<Value>({
        name,
        load,
        asks: asked.current,
        subscribe(take, reload) {
          source.current = { take, reload };
          return () => (source.current = null);
        },
        take: (value) => setState({ value, failure: null, isLoading: false }),
        failed: (error) =>
          setState(({ value }) => ({
            value,
            failure: failureText(error),
            isLoading: false,
          })),
      }),
    [name, load],
  );
  const actions = useMemo(
    () => ({
      reload() {
        setState((before) => ({ ...before, isLoading: true }));
        source.current?.reload();
      },
      show: (value: Value) => source.current?.take(value),
    }),
    [],
  );
  return { ...state, ...actions };
}
