/** A turn's share of its session's processes. */
import type { AgentQueryRequest, CommandWatch, HostCommands } from "@riziro/agent-core/contract";
import { bytesWrittenBy, readProcessTable, type WrittenBytes } from "@riziro/agent-core/processes";
import { createOutputTail, createShell } from "@riziro/agent-core/shell";
import { createLatestValueThrottle } from "@riziro/agent-core/throttle";
import { sentKey } from "@riziro/shared/providers";
import type { News } from "../../workplace/sessions";
import { detachesItself, looksLikeService } from "./service-rule";
import type { SessionRegistry } from "./session-registry";
import type { Task, TaskOrder } from "./task";
import { createTaskTools } from "./task-tools";
import { startOf } from "./task-words";

export interface TurnProcesses {
  /** What goes into a query of the turn. */
  forQuery(
    place: Pick<AgentQueryRequest, "cwd" | "executionEnv" | "credentials">,
  ): Pick<AgentQueryRequest, "processes" | "commands" | "tools">;
  afterCall(): void;
  /** Undefined unless the command of this call still runs. */
  endOfTask(toolUseId: string): Promise<void> | undefined;
  /** How much the command of a call that waits for it has written so far. Undefined where nobody can tell. */
  bytesWritten(toolUseId: string): WrittenBytes | undefined;
  /** Work with an end goes on in the background, or the news of its end is on its way to the agent. */
  isAwaiting(): boolean;
  nextChange(): Promise<void>;
  /** For a prompt: what has ended without the agent's knowing. Each is given out once. */
  takeNews(): News[];
  /** The agent was not woken after all: this end, and all that are on their way, wait for the next prompt. */
  tellLater(taskId: string): void;
  /** The agent was woken with this end, and has not come to read of it. */
  tellAgain(taskId: string): void;
  /** Ends all that the turn has started, services too, and all that it waits for. Nothing of it wakes the agent. */
  stop(): void;
  /** The runtime has let go, or has had its time for that. What is left of a turn that was not stopped lives on. */
  end(options: { isForced: boolean }): Promise<void>;
}

export interface TurnProcessesOptions {
  /** The turn waits for what earlier turns have started, too. */
  inheritsWork: boolean;
  /** The end of what the command of a waiting call has printed so far. */
  onOutput(toolUseId: string, output: string): void;
}

export function openTurnProcesses(
  registry: SessionRegistry,
  { inheritsWork, onOutput }: TurnProcessesOptions,
): TurnProcesses {
  const scope = registry.scope.openScope();
  const own = new WeakSet<Task>();
  const stopped: Task[] = [];
  /** The shells of calls that wait for them, by the ids of their tool uses. */
  const shells = new Map<string, number>();
  const concerns = (task: Task) => inheritsWork || own.has(task);
  let isStopped = false;

  function abandon(task: Task): void {
    task.abandon();
    stopped.push(task);
  }

  function add(order: TaskOrder) {
    const added = registry.add(order);
    own.add(added.task);
    if (isStopped) abandon(added.task);
    return added;
  }

  function stop(): void {
    if (isStopped) return;
    isStopped = true;
    registry.hush();
    const awaited = registry.awaited().filter(concerns);
    for (const task of registry.running()) if (own.has(task) || awaited.includes(task)) abandon(task);
    for (const task of stopped) void task.scope.end();
  }

  const isEmpty = () =>
    readProcessTable().then(
      (table) => scope.membersIn(table).length === 0,
      () => false,
    );

  return {
    forQuery({ cwd, executionEnv, credentials: { provider, apiKey } }) {
      const shell = createShell({ scope, executionEnv, secret: sentKey(provider, apiKey) });
      const commands: HostCommands = {
        watch(started, toolUseId) {
          shells.set(toolUseId, started.pid);
          registry.noteCommand(toolUseId, started);
          const mayGoOn = looksLikeService(started.command) || detachesItself(started.command);
          const kept = mayGoOn ? add({ ...started, toolUseId, isBackground: false }).watch : undefined;
          const shown = showOutput((output) => onOutput(toolUseId, output), kept);
          return { ...shown, onExit: (exitCode) => (shells.delete(toolUseId), shown.onExit(exitCode)) };
        },
        startInBackground: ({ command, description: intent, keeps_running: keepsRunning }, toolUseId) =>
          new Promise((resolve, reject) => {
            const run = shell.runCommand(command, {
              cwd,
              onStdout() {},
              onStderr() {},
              watch(started) {
                registry.noteCommand(toolUseId, { ...started, command, intent });
                const { task, watch } = add({
                  ...started,
                  command,
                  toolUseId,
                  intent,
                  keepsRunning,
                  isBackground: true,
                });
                resolve(startOf(task));
                return watch;
              },
            });
            run.catch(reject);
          }),
      };
      return { processes: scope, commands, tools: createTaskTools(registry) };
    },
    afterCall: registry.lookInAWhile,
    endOfTask: (toolUseId) => registry.running().find((task) => task.toolUseId === toolUseId)?.ended,
    bytesWritten(toolUseId) {
      const pid = shells.get(toolUseId);
      return pid === undefined ? undefined : bytesWrittenBy(pid);
    },
    isAwaiting: () => registry.isAwaiting(concerns),
    nextChange: registry.nextChange,
    takeNews: registry.takeNews,
    tellLater(taskId) {
      registry.hush();
      registry.tellLater(taskId);
    },
    tellAgain: registry.tellLater,
    stop,
    async end({ isForced }) {
      if (isForced) stop();
      // An empty scope is ended too, so that the guard forgets what has run in it.
      const isOver = isStopped || !scope.isUsed() || (await isEmpty());
      if (isOver) await Promise.all([scope.end(), ...stopped.map((task) => task.scope.end())]);
      if (!isOver || registry.list().length > 0) await registry.look();
    },
  };
}

const MOST_CHARACTERS = 4_000;
const INTERVAL_MS = 250;

/** Tells the end of what a command has printed, a few times a second for as long as its shell runs. */
function showOutput(tell: (output: string) => void, other: CommandWatch | undefined): CommandWatch {
  const tail = createOutputTail(MOST_CHARACTERS);
  const throttle = createLatestValueThrottle(() => tell(tail.read().output), INTERVAL_MS);
  return {
    onOutput(piece, stream) {
      tail.append(piece, stream);
      throttle.schedule(undefined);
      other?.onOutput(piece, stream);
    },
    onExit(exitCode) {
      // The call's result follows at once.
      throttle.drop();
      other?.onExit(exitCode);
    },
  };
}
