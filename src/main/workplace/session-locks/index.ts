/**
 * Who has a session: a turn of its agent, or other work such as a rewind, a fork or a move, and never two of them.
 * Sessions and runs both stand on this. So a deletion can end what goes on in a session, and a turn can be refused while
 * a session moves, though neither knows the other.
 */
import { AsyncLocalStorage } from "node:async_hooks";

/** What people are told, in the words of whoever claims the session. */
interface LockTexts {
  /** Thrown at the claim, when a turn has the session. */
  running: string;
  /** For whoever wants the session meanwhile. */
  meanwhile: string;
}

/** Fails at once when somebody has the session; never waits for it. */
export type WithSessionLock = <Result>(
  sessionId: string,
  texts: LockTexts,
  work: () => Result | Promise<Result>,
) => Promise<Result>;

interface HoldingTurn {
  /** Resolves when the session is free again. */
  stopAndWait(reason: "user"): Promise<unknown>;
}

interface OtherWork {
  meanwhile: string;
  released: Promise<void>;
}

/** What a feature has going on in sessions, or holds for them, between their turns. */
interface SessionTenant {
  /** Background tasks or services. */
  keepsProcesses?(sessionId: string): boolean;
  /** The session goes, or its whole project does. */
  release(sessionId: string): unknown;
}

export type SessionLocks<Turn extends HoldingTurn = HoldingTurn> = ReturnType<typeof createSessionLocks<Turn>>;

export function createSessionLocks<Turn extends HoldingTurn = HoldingTurn>() {
  const holders = new Map<string, { turn: Turn } | { work: OtherWork }>();
  const tenants: SessionTenant[] = [];
  /** Known to all that such work does: a fork also takes the session that it makes. What it leaves behind knows that too. */
  const otherWork = new AsyncLocalStorage<{ isDone: boolean }>();
  let isClosed = false;

  function turnOf(sessionId: string): Turn | undefined {
    const holder = holders.get(sessionId);
    return holder && "turn" in holder ? holder.turn : undefined;
  }
  function otherWorkIn(sessionId: string): OtherWork | undefined {
    const holder = holders.get(sessionId);
    return holder && "work" in holder ? holder.work : undefined;
  }
  function take(sessionId: string, holder: { turn: Turn } | { work: OtherWork }): () => void {
    if (holders.has(sessionId)) throw new Error(`Somebody has this session: ${sessionId}`);
    holders.set(sessionId, holder);
    return () => void holders.delete(sessionId);
  }

  return {
    turnOf,
    turns: (): Turn[] => [...holders.values()].flatMap((holder) => ("turn" in holder ? holder.turn : [])),
    isRunning: (sessionId: string): boolean => turnOf(sessionId) !== undefined,
    /** Of a session that nobody has, until the returned operation is called. */
    giveToTurn: (sessionId: string, turn: Turn): (() => void) => take(sessionId, { turn }),

    otherWorkIn,
    /** As giveToTurn, for other work, until that is done. */
    async hold<Result>(sessionId: string, meanwhile: string, work: () => Result | Promise<Result>): Promise<Result> {
      if (isClosed && otherWork.getStore()?.isDone !== false) throw new Error("Riziro 正在退出，请在下次打开后再试");
      const own = { isDone: false };
      const { promise: released, resolve } = Promise.withResolvers<void>();
      const free = take(sessionId, { work: { meanwhile, released } });
      try {
        return await otherWork.run(own, work);
      } finally {
        own.isDone = true;
        free();
        resolve();
      }
    },

    addTenant: (tenant: SessionTenant): void => void tenants.push(tenant),
    keepsProcesses: (sessionId: string): boolean => tenants.some((each) => each.keepsProcesses?.(sessionId)),
    /** Ends all that goes on in the session, and has everybody forget it. Rejects when its turn could not be stopped. */
    async release(sessionId: string): Promise<void> {
      await otherWorkIn(sessionId)?.released;
      try {
        await turnOf(sessionId)?.stopAndWait("user");
      } finally {
        for (const tenant of tenants) await tenant.release(sessionId);
      }
    },

    /** Riziro quits: nothing may begin any more, and what has begun is finished. */
    get isClosed(): boolean {
      return isClosed;
    },
    /** Resolves when all other work is done. Turns are stopped by those who know how. */
    async close(): Promise<void> {
      isClosed = true;
      await Promise.all([...holders.values()].map((holder) => "work" in holder && holder.work.released));
    },
  };
}
