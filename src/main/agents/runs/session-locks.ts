/**
 * Owners of a session that are no turns here: a rewind, a fork, a move, or another installation that has its project
 * open. While one of them holds it, no turn begins.
 */
import type { Sessions } from "../../workplace/sessions";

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

interface LockPorts extends Pick<Sessions, "getSession" | "workerElsewhere"> {
  isRunning(id: string): boolean;
}

export function createSessionLocks({ getSession, workerElsewhere, isRunning }: LockPorts) {
  const holders = new Map<string, { meanwhile: string; released: Promise<void> }>();

  function refusalFor(sessionId: string): string | undefined {
    const held = holders.get(sessionId)?.meanwhile;
    const worker = held || isRunning(sessionId) || !getSession(sessionId) ? undefined : workerElsewhere(sessionId);
    return worker ? `这个会话正在另一处运行（${worker}），请等它结束后再试` : held;
  }

  const withSessionLock: WithSessionLock = async (sessionId, { running, meanwhile }, work) => {
    if (!getSession(sessionId)) throw new Error(`Agent 会话不存在: ${sessionId}`);
    const refusal = isRunning(sessionId) ? running : refusalFor(sessionId);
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
    refusalFor,
    released: (sessionId: string) => holders.get(sessionId)?.released,
    allReleased: () => Promise.all([...holders.values()].map(({ released }) => released)),
  };
}
