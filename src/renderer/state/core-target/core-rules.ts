import type { CoreTarget, CoreTargetSnapshot } from "@riziro/shared";

/** Before the host has said which targets there are. */
export const unknownCoreTarget: CoreTargetSnapshot = { currentId: "local", generation: 0, targets: [] };

export function currentTarget({ currentId, targets }: CoreTargetSnapshot): CoreTarget | undefined {
  return targets.find(({ id }) => id === currentId);
}

/** Whether what serves this window can be asked now: this desktop always, a Core once it is connected. */
export function isCoreReady(state: CoreTargetSnapshot): boolean {
  const target = currentTarget(state);
  if (target?.kind === "local") return true;
  return target?.status === "connected" && state.startup === undefined;
}

/** Whether a Core, and not this desktop's own stores, holds the conversations and the agent sessions. */
export function isOwnedByCore(state: CoreTargetSnapshot): boolean {
  const target = currentTarget(state);
  return target?.kind === "remote" || target?.executionOwner === "core";
}

/** An answer that was asked of one Core is stale when another one, or a new connection to it, has taken its place. */
export function isSameCore(a: CoreTargetSnapshot, b: CoreTargetSnapshot): boolean {
  return a.currentId === b.currentId && a.generation === b.generation;
}

/** The same for one Core through all connections to it. */
export function coreKey(state: CoreTargetSnapshot): string {
  return state.currentId === "local" ? "local" : `core:${currentTarget(state)?.coreId ?? state.currentId}`;
}
