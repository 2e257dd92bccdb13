import { coreKey, isCoreReady, isSameCore } from "./core-rules";
import { coreTargetStateAtom, type Store } from "./core-target-atoms";

/**
 * Follows what belongs to whoever serves the window; returns the end of it. After a new connection to them it is asked for
 * anew, and what another one had is forgotten first. What is out of reach stays on the screen.
 */
export function followOwner(store: Store, follow: () => () => void, forget: () => void): () => void {
  let served = store.get(coreTargetStateAtom);
  let end = isCoreReady(served) ? follow() : undefined;
  const unsubscribe = store.sub(coreTargetStateAtom, () => {
    const next = store.get(coreTargetStateAtom);
    if (isSameCore(served, next) && isCoreReady(next) === Boolean(end)) return;
    end?.();
    if (coreKey(served) !== coreKey(next)) forget();
    served = next;
    end = isCoreReady(next) ? follow() : undefined;
  });
  return () => {
    unsubscribe();
    end?.();
  };
}
