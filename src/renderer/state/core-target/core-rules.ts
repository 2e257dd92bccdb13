import type { CoreTarget, CoreTargetSnapshot } from "@riziro/shared";
import { missingCapability } from "@riziro/shared/core";

/** Before the host has said which targets there are. */
export const unknownCoreTarget: CoreTargetSnapshot = { currentId: "local", generation: 0, targets: [] };

export function currentTarget({ currentId, targets }: CoreTargetSnapshot): CoreTarget | undefined {
  return targets.find(({ id }) => id === currentId);
}

/** Whether what serves this window can be asked now: this desktop always is connected, a Core sometimes is not. */
export function isCoreReady(state: CoreTargetSnapshot): boolean {
  const target = currentTarget(state);
  if (target?.kind === "local") return target.status === "connected";
  return target?.status === "connected" && state.startup === undefined;
}

/** The selected Core is away, and nobody tries again by itself. */
export function canRetry({ currentId, startup }: CoreTargetSnapshot, target: CoreTarget): boolean {
  const isAway = target.kind === "remote" && target.status !== "connected" && !target.reconnecting;
  return target.id === currentId && isAway && startup !== "restoring";
}

/** While the last choice is being restored, only this desktop can take its place. */
export function canChoose(state: CoreTargetSnapshot, target: CoreTarget): boolean {
  if (state.startup === "restoring") return target.kind === "local";
  return target.id !== state.currentId || canRetry(state, target);
}

/** Whether a Core, and not this desktop's own stores, holds the conversations and the agent sessions. */
export function isOwnedByCore(state: CoreTargetSnapshot): boolean {
  const target = currentTarget(state);
  return target?.kind === "remote" || target?.executionOwner === "core";
}

/** Whether it can do this with the servers, Skills and presets: a later Core lists what older ones do not know. */
export function offersResource(state: CoreTargetSnapshot, operation: string): boolean {
  if (!isOwnedByCore(state)) return true;
  const service = { family: "resource", operation, needs: "resources.operations.v1" } as const;
  return missingCapability(currentTarget(state)?.capabilities ?? [], service) === undefined;
}

/** Whoever has this desktop's own conversations, they keep their names. */
export function servesChat(state: CoreTargetSnapshot, conversationId: string): boolean {
  if (state.currentId === "local") return !conversationId.startsWith("core-chat:");
  const coreId = currentTarget(state)?.coreId;
  return coreId !== undefined && conversationId.startsWith(`core-chat:${encodeURIComponent(coreId)}:`);
}

/** An answer that was asked of one Core is stale when another one, or a new connection to it, has taken its place. */
export function isSameCore(a: CoreTargetSnapshot, b: CoreTargetSnapshot): boolean {
  return a.currentId === b.currentId && a.generation === b.generation;
}

/** A key that is the same for one Core through all connections to it. */
export function coreKey(state: CoreTargetSnapshot): string {
  return state.currentId === "local" ? "local" : `core:${currentTarget(state)?.coreId ?? state.currentId}`;
}
