/**
 * What agents keep running: background tasks, services, and whatever a command has left behind. The host runs every
 * command, for all runtimes, in nested scopes: host, session, turn, command. Processes inherit their scope's marks (a
 * variable, on Linux a limit that survives `env -i`, on Windows a job). A stop sweeps the turn's, a deletion the
 * session's, and a watcher all of them when the host is killed.
 */
import { randomUUID } from "node:crypto";
import type { ProcessGuard } from "@riziro/agent-core/processes";
import type { PageMessages } from "@riziro/desktop";
import type { Runs } from "../runs";
import type { SessionFork, SessionRewind, Sessions } from "../../workplace/sessions";
import { registerProcessHandlers } from "./handlers";
import { createSessionRegistry, type LeftRunning, type SessionRegistry } from "./session-registry";
import type { Task } from "./task";
import { headingOf, leftWithSource, newsOfTask, noticeOf, reportOf } from "./task-words";
import { openTurnProcesses, type TurnProcesses, type TurnProcessesOptions } from "./turn-processes";

export type { LeftRunning, TurnProcesses };

export interface SessionProcesses {
  /** `inheritsWork`: it also waits for what earlier turns have started. */
  openTurn(sessionId: string, options: TurnProcessesOptions): TurnProcesses;
  keepsProcesses(sessionId: string): boolean;
  /** The conversation was cut, or has got back what was cut: this is all that its agent knows now. */
  followHistory(rewind: SessionRewind): void;
  /** What these calls have started, and what still runs. */
  leftBy(sessionId: string, toolUseIds: ReadonlySet<string>): Promise<LeftRunning[]>;
  /** A fork's agent knows of the commands, and cannot reach them. */
  passOn(fork: SessionFork): void;
  /** Ends all that the session has running, and forgets it. */
  release(sessionId: string): Promise<void>;
  releaseAll(): Promise<unknown>;
  registerHandlers(messages: PageMessages): void;
}

interface ProcessesPorts extends Pick<Runs, "deliver">, Pick<PageMessages, "sendToAll"> {
  guard: Pick<ProcessGuard, "openScope">;
  sessions: Pick<Sessions, "getSession" | "updateSession" | "news">;
  /** A sub-agent of the running turn. */
  stopSubAgent(sessionId: string, taskId: string): Promise<void>;
}

const TOLD_CHARACTERS = 4_000;

export function createSessionProcesses(ports: ProcessesPorts): SessionProcesses {
  const { guard, sessions, deliver, sendToAll } = ports;
  const registries = new Map<string, SessionRegistry>();

  const newsOfEnd = (task: Task) => newsOfTask(headingOf(task), task.toolUseId);

  async function wake(sessionId: string, task: Task, signal: AbortSignal): Promise<void> {
    const uuid = randomUUID();
    await deliver(
      {
        sessionId,
        uuid,
        userMessage: reportOf(task, TOLD_CHARACTERS),
        taskNotice: { taskId: task.id, text: noticeOf(task) },
        // The report carries on what the person has asked for, but is not their word.
        initiator: "user",
        taskOrigin: { actor: { type: "system", id: "background-task" } },
        taskAuthorization: { kind: "inherited", sourceRef: { type: "tool_use", id: task.toolUseId } },
      },
      { source: "background-task", signal },
    );
    sessions.news.noteTold(sessionId, uuid, newsOfEnd(task));
  }

  function registryOf(sessionId: string): SessionRegistry {
    const registry =
      registries.get(sessionId) ??
      createSessionRegistry({
        scope: guard.openScope(),
        announce: () => sendToAll("agent:runtime-processes-changed", { sessionId }),
        wake: (task, signal) => wake(sessionId, task, signal),
        noteRead: (task) => sessions.news.noteRead(sessionId, newsOfEnd(task)),
        cutOff: sessions.getSession(sessionId)?.openTasks,
        note: (openTasks) => sessions.updateSession(sessionId, { openTasks }, { inPassing: true, isSoon: true }),
      });
    registries.set(sessionId, registry);
    return registry;
  }

  async function release(sessionId: string): Promise<void> {
    const registry = registries.get(sessionId);
    registries.delete(sessionId);
    await registry?.close();
  }

  return {
    openTurn: (sessionId, options) => openTurnProcesses(registryOf(sessionId), options),
    keepsProcesses: (sessionId) => Boolean(registries.get(sessionId)?.list().length),
    followHistory: ({ sessionId, conversation }) =>
      conversation && registryOf(sessionId).knowOnly(conversation.callIds),
    leftBy: async (sessionId, toolUseIds) => (await registries.get(sessionId)?.leftBy(toolUseIds)) ?? [],
    passOn({ sourceSessionId, newSessionId, callIds }) {
      const open =
        registries
          .get(sourceSessionId)
          ?.open()
          .filter(({ toolUseId }) => callIds.has(toolUseId)) ?? [];
      sessions.news.add(newSessionId, ...open.map((task) => newsOfTask(leftWithSource(task), task.toolUseId)));
    },
    release,
    releaseAll: () => Promise.all([...registries.keys()].map(release)),
    registerHandlers: (messages) => registerProcessHandlers(messages, registries, ports),
  };
}
