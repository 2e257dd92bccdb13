/**
 * Cores on other machines, for those here who speak with the person away from their windows: a chat can show what an agent
 * there does, and go on with it. Whoever follows one of its turns stays connected, also when no window works with it.
 */
import type { AgentStreamPayload } from "@riziro/shared/messages";
import { parseCoreSessionId } from "@riziro/shared/core-target";
import { isPursued, type AgentGoal } from "@riziro/shared/goals";
import type { TurnListener } from "../../../agents/runs";
import type { AskedCore } from "./asked-core";
import type { CoreRuns } from "../heard/runs";
import type { SharedWork } from "./shared-work";
import type { CoreTargetManager } from "../targets";
import { answerOn, both, followApprovals, goAlong, ownerOn, type Follow } from "./work-on-core";

type RunListener = (sessionId: string, payload: AgentStreamPayload) => void;

interface ElsewherePorts {
  targets: Pick<CoreTargetManager, "targetOf" | "hold">;
  runsOf(targetId: string): CoreRuns;
  askedCoreOf(targetId: string): AskedCore;
}

export type CoresElsewhere = ReturnType<typeof createCoresElsewhere>;

export function createCoresElsewhere({ targets, runsOf, askedCoreOf }: ElsewherePorts) {
  const listeners = new Set<RunListener>();
  const follow: Follow<RunListener> = (listener) => {
    listeners.add(listener);
    return () => void listeners.delete(listener);
  };

  function connected(targetId: string): AskedCore {
    const core = askedCoreOf(targetId);
    async function reached<Answer>(work: () => Promise<Answer>): Promise<Answer> {
      const { connected, release } = targets.hold(targetId);
      try {
        await connected;
        return await work();
      } finally {
        release();
      }
    }
    return {
      ...core,
      untilIdle: (sessionId) => reached(() => core.untilIdle(sessionId)),
      ask: (...asked) => reached(() => core.ask(...asked)),
      sendForPerson: (request) => reached(() => core.sendForPerson(request)),
      stop: (...asked) => reached(() => core.stop(...asked)),
      runTurn: (...asked) => reached(() => core.runTurn(...asked)),
    };
  }

  /** By session, for goals that are pursued for somebody here: what keeps the connection also between their turns. */
  const pursued = new Map<string, { targetId: string; release(): void }>();
  function letGo(sessionId: string): void {
    pursued.get(sessionId)?.release();
    pursued.delete(sessionId);
  }
  function hearGoal(targetId: string, goal: AgentGoal): void {
    const { sessionId } = goal;
    if (!isPursued(goal) || !runsOf(targetId).isAskedHere(sessionId)) return letGo(sessionId);
    if (pursued.has(sessionId)) return;
    const { connected, release } = targets.hold(targetId);
    connected.catch(() => {});
    pursued.set(sessionId, { targetId, release });
  }

  return {
    follow,
    hearGoal,
    /** Too much was missed: these are the goals that its sessions have now. */
    restoreGoals(targetId: string, goals: readonly AgentGoal[]): void {
      for (const [sessionId, held] of pursued) if (held.targetId === targetId) letGo(sessionId);
      for (const goal of goals) hearGoal(targetId, goal);
    },
    isAskedHere(sessionId: string): boolean {
      const targetId = targets.targetOf(parseCoreSessionId(sessionId)?.coreId ?? "");
      return targetId !== undefined && runsOf(targetId).isAskedHere(sessionId);
    },
    /** By its own name. Undefined when the person has taken it off this desktop. */
    find(coreId: string): AskedCore | undefined {
      const targetId = targets.targetOf(coreId);
      return targetId === undefined ? undefined : connected(targetId);
    },
    /** What was asked at another device is that device's affair. */
    accompany({ name, begin }: TurnListener): void {
      goAlong(follow, {
        name,
        begin({ session, request: { initiator } }) {
          const targetId = targets.targetOf(parseCoreSessionId(session.id)!.coreId)!;
          const isOthers = (initiator === "user" || initiator === "goal") && !runsOf(targetId).isAskedHere(session.id);
          const hooks = begin({ session, request: isOthers ? {} : { ...(initiator && { initiator }) } });
          if (!hooks) return undefined;
          const { connected, release } = targets.hold(targetId);
          connected.catch(() => {});
          return {
            ...hooks,
            end(completion) {
              release();
              return hooks.end?.(completion);
            },
          };
        },
      });
    },
    /** From now on the turns of this one are heard too. */
    listenTo: (targetId: string) =>
      void askedCoreOf(targetId).follow((...told) => listeners.forEach((listener) => listener(...told))),
  };
}

/** The shared work, also with sessions of other machines: they are known by their names. */
export function withCoresElsewhere(
  shared: SharedWork,
  elsewhere: Pick<CoresElsewhere, "find" | "follow" | "accompany">,
) {
  const coreOf = (sessionId: string) => {
    const coreId = parseCoreSessionId(sessionId)?.coreId;
    return coreId === undefined ? undefined : elsewhere.find(coreId);
  };
  const { runs, person, approvals } = shared;
  /** What only one side can take is asked of that. */
  const either =
    <Asked extends { sessionId?: string }, Mine, Theirs>(
      here: (asked: Asked) => Mine,
      there: (core: AskedCore, asked: Asked) => Theirs,
    ) =>
    (asked: Asked): Mine | Theirs => {
      const core = coreOf(asked.sessionId ?? "");
      return core ? there(core, asked) : here(asked);
    };
  return {
    ...shared,
    accompany(listener: TurnListener): void {
      shared.accompany(listener);
      elsewhere.accompany(listener);
    },
    runs: {
      ...runs,
      follow: both(runs.follow, elsewhere.follow),
      ownerOf(id) {
        const core = coreOf(id);
        return core ? ownerOn(core, id) : runs.ownerOf(id);
      },
    },
    person: {
      ...person,
      stop(id, runId) {
        const core = coreOf(id);
        return (core ?? person).stop(id, runId);
      },
      join: either(person.join, (core, asked) => core.ask("agent:queue-message", asked)),
      answer: either(person.answer, answerOn),
    },
    approvals: { follow: both(approvals.follow, followApprovals(elsewhere.follow)) },
  } satisfies SharedWork;
}
