import { setTimeout as wait } from "node:timers/promises";

/**
 * To begin a turn keeps the host busy for a moment. When many chats speak at once, the person's windows get their share
 * in between. Undefined when it is free at once.
 */
export function createSpacing(ms: number): () => Promise<void> | undefined {
  let freeAt = 0;
  return () => {
    const now = Date.now();
    const mine = Math.max(now, freeAt);
    freeAt = mine + ms;
    return mine > now ? wait(mine - now) : undefined;
  };
}
