import type { CoreTarget, CoreTargetSnapshot } from "@riziro/shared";

export type CoreTargetState = CoreTargetSnapshot;

export const unknownCoreTarget: CoreTargetState = { currentId: "local", generation: 0, targets: [] };

export function currentTarget({ currentId, targets }: CoreTargetState): CoreTarget | undefined {
  return targets.find(({ id }) => id === currentId);
}

/** Whether the selected Core answers now. This desktop always does. */
export function isCoreReady(state: CoreTargetState): boolean {
  if (state.currentId === "local") return true;
  return state.startup === undefined && currentTarget(state)?.status === "connected";
}

/** Whether conversations live on a Core and not on this desktop. */
export function doesCoreOwnChats(state: CoreTargetState): boolean {
  return state.currentId !== "local";
}

export function isSameCore(a: CoreTargetState, b: CoreTargetState): boolean {
  return a.currentId === b.currentId && a.generation === b.generation;
}

/** The newer of what the page holds and what arrives: answers and pushes can overtake each other. */
export function newerTargetState(held: CoreTargetState, arrived: CoreTargetState): CoreTargetState {
  return (arrived.revision ?? 0) < (held.revision ?? 0) ? held : arrived;
}
