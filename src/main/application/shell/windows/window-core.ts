import type { CoreTargetSnapshot } from "@riziro/shared/core-target";
import type { WindowCoreRef, WindowSessionRef } from "@riziro/shared/messages";

/** The Core that the windows work with now. */
export interface WindowCore {
  targetId: string;
  coreId?: string | undefined;
  generation: number;
  /** False while the target that was chosen at the last start is not back yet. */
  isSettled: boolean;
  isConnected: boolean;
}

export function windowCoreOf({ currentId, generation, targets, startup }: CoreTargetSnapshot): WindowCore {
  const target = targets.find(({ id }) => id === currentId);
  return {
    targetId: currentId,
    coreId: target?.coreId,
    generation,
    isSettled: startup === undefined,
    isConnected: target?.status === "connected",
  };
}

/** One name for one session on one Core. */
export function sessionKey({ targetId, coreId }: WindowCore, { type, sessionId }: WindowSessionRef): string {
  return `${coreId ?? targetId}:${type}:${sessionId}`;
}

/**
 * The Core as windows name it to each other, when it serves this session: the id of a remote session says whose it is,
 * all others belong to this desktop.
 */
export function coreServing(core: WindowCore, { type, sessionId }: WindowSessionRef): WindowCoreRef | undefined {
  const { targetId, coreId, generation } = core;
  const [, prefix, owner] = /^(core|core-chat):([^:]*)/.exec(sessionId) ?? [];
  const isServed = prefix
    ? core.isConnected &&
      coreId !== undefined &&
      owner === encodeURIComponent(coreId) &&
      type === (prefix === "core" ? "agent" : "chat")
    : targetId === "local";
  if (!isServed || !core.isSettled) return undefined;
  return { targetId, ...(coreId !== undefined && { coreId }), generation };
}
