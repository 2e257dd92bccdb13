import type { WindowCoreRef } from "@riziro/shared/messages";
import { atom, type createStore } from "jotai";
import { currentTarget, isCoreReady, isSameCore, unknownCoreTarget, type CoreTargetState } from "./core-rules";

export type Store = ReturnType<typeof createStore>;

/** What serves conversations and sessions: this desktop or a Core, as the host last said. */
export const coreTargetStateAtom = atom<CoreTargetState>(unknownCoreTarget);

/**
 * Marks the present Core before a wait; afterwards the returned function tells whether it is still the one. An answer
 * of another Core is never stored.
 */
export function markCore(store: Store): () => boolean {
  const marked = store.get(coreTargetStateAtom);
  return () => isSameCore(marked, store.get(coreTargetStateAtom));
}

/** Whether the host speaks of the Core that this window works with, and that Core answers. */
export function isCurrentCoreScope(store: Store, scope: WindowCoreRef): boolean {
  const state = store.get(coreTargetStateAtom);
  return (
    isCoreReady(state) &&
    state.currentId === scope.targetId &&
    (scope.generation === undefined || state.generation === scope.generation) &&
    (scope.coreId === undefined || currentTarget(state)?.coreId === scope.coreId)
  );
}
