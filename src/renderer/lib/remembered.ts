import { atomWithStorage, createJSONStorage } from "jotai/utils";

/**
 * A small choice that the page keeps over restarts. A window begins as the last one was left, and then goes its own
 * way. What is stored and does not pass `isValid` counts as never chosen.
 */
export function remembered<Value>(
  key: string,
  initial: Value,
  isValid: (stored: unknown) => boolean = (stored) => typeof stored === typeof initial,
) {
  const storage = createJSONStorage<Value>(() => localStorage);
  const getItem = () => {
    const stored = storage.getItem(key, initial);
    return isValid(stored) ? stored : initial;
  };
  return atomWithStorage(key, initial, { ...storage, getItem, subscribe: undefined }, { getOnInit: true });
}
