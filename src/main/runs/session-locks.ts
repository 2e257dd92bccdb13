/** Owners of a session that are no turns: a rewind, a fork, a move. While one of them holds it, no turn begins. */

/** What people are told, in the words of whoever claims the session. */
export interface LockTexts {
  /** Thrown at the claim, when a turn has the session. */
  running: string;
  /** For whoever wants the session meanwhile. */
  meanwhile: string;
}

/** Fails at once when the session has an owner; never waits for it. */
export type WithSessionLock = <Result>(
  sessionId: string,
  texts: LockTexts,
  work: () => Result | Promise<Result>,
) => Promise<Result>;

export type SessionLocks = ReturnType<typeof createSessionLocks>;

export function createSessionLocks(sessions: { exists(id: string): boolean; isRunning(id: string): boolean }) {
  const holders = new Map<string, { meanwhile: string; released: Promise<void> }>();

  const withSessionLock: WithSessionLock = async (sessionId, { running, meanwhile }, work) => {
    if (!sessions.exists(sessionId)) throw new Error(`Agent 会话不存在: ${sessionId}`);
    const refusal = sessions.isRunning(sessionId) ? running : holders.get(sessionId)?.meanwhile;
    if (refusal) throw new Error(refusal);
    const { promise: released, resolve: release } = Promise.withResolvers<void>();
    holders.set(sessionId, { meanwhile, released });
    try {
      return await work();
    } finally {
      holders.delete(sessionId);
      release();
    }
  };

  return {
    withSessionLock,
    /** Why no turn may begin now, if that is so. */
    refusalFor: (sessionId: string) => holders.get(sessionId)?.meanwhile,
    released: (sessionId: string) => holders.get(sessionId)?.released,
    allReleased: () => Promise.all([...holders.values()].map(({ released }) => released)),
  };
}
