/** All that one session has running beyond a call: its tasks, and what its commands have left behind. */
import type { CommandWatch, StartedCommand } from "@riziro/agent-core/contract";
import { readProcessTable, type ProcessScope } from "@riziro/agent-core/processes";
import { shareNextRun } from "@riziro/agent-core/throttle";
import type { SessionProcess } from "@riziro/shared/messages";
import type { OpenTask } from "@riziro/shared/sessions";
import type { News } from "../../workplace/sessions";
import { survey, type Survey } from "./survey";
import { createTask, TIDY_UP_MS, type Task, type TaskOrder } from "./task";
import { headingOf, taskName, newsOfCutOff, newsOfTask } from "./task-words";

interface RegistryPorts {
  scope: ProcessScope;
  /** The list has changed. */
  announce(): void;
  /** Resolves when the agent has been given the news. After `signal` it is given no more. */
  wake(task: Task, signal: AbortSignal): Promise<unknown>;
  /** The agent has waited for this end, or has brought it about. */
  noteRead(task: Task): void;
  /** An earlier host has taken these along, and the agent does not know. */
  cutOff: readonly OpenTask[] | undefined;
  /** For the next host: those of whose end the agent has not heard so far. */
  note(open: OpenTask[] | undefined): unknown;
}

/** What a call has started, and what still runs. */
export interface LeftRunning {
  toolUseId: string;
  /** In the agent's words, or the command. */
  name: string;
  /** It is meant to go on until somebody ends it, or only the system knows of it. */
  isService: boolean;
  /** With all that it has started. False when not even force has ended it. */
  end(): Promise<boolean>;
}

export type SessionRegistry = ReturnType<typeof createSessionRegistry>;

const ENDED_TASKS_KEPT = 20;
/** Soon after a change, when a server is about to open its port, and ever more seldom while nothing happens. */
const FIRST_LOOK_MS = 250;
const LATEST_LOOK_MS = 5_000;
const AFTER_CALL_MS = 3_000;

export function createSessionRegistry({ scope, announce, wake, noteRead, cutOff = [], note }: RegistryPorts) {
  const tasks = new Map<string, Task>();
  /** All commands by their calls, for as long as anything of them runs. */
  const commands = new Map<string, StartedCommand>();
  /** Ended, and the agent does not know: the news is on its way until that is called off, or waits for the next prompt. */
  const beingTold = new Map<Task, AbortController>();
  const untold = new Set<Task>();
  /** For these the agent itself is waiting, or it is stopping them. */
  const attended = new Set<Task>();
  /** Begun by a turn that was taken back. They are the person's alone: the agent neither waits for them nor hears of them. */
  let forgotten = new Set<Task>();
  let noted = JSON.stringify(cutOff);
  let isClosing = false;
  let seen: Survey = { portsOfTasks: new Map(), leftovers: [] };
  let announced = "[]";
  let change = Promise.withResolvers<void>();
  let timer: NodeJS.Timeout | undefined;
  let pauseMs = FIRST_LOOK_MS;

  const running = () => [...tasks.values()].filter((task) => task.status() === "running");
  const awaited = () => running().filter((task) => task.isBackground && !task.isService() && !forgotten.has(task));

  function list(): SessionProcess[] {
    const own = running().map((task): SessionProcess => {
      const { id, toolUseId, intent, pid, startTime, command } = task;
      const ports = seen.portsOfTasks.get(task) ?? [];
      return { pid, startTime, command, ports, isService: task.isService(), task: { id, toolUseId, intent } };
    });
    return [...own, ...seen.leftovers];
  }

  /** Those of whose end the agent has not heard. */
  const open = () => [...new Set([...running(), ...beingTold.keys(), ...untold])];

  /** Notes for the next host of which tasks the agent has yet to hear. Those that end with this host stay noted. */
  function noteOpen(): void {
    if (isClosing) return;
    const listed = [
      ...cutOff,
      ...open().map((task) => ({ id: task.id, name: taskName(task), toolUseId: task.toolUseId })),
    ];
    if (noted === JSON.stringify(listed)) return;
    noted = JSON.stringify(listed);
    try {
      note(listed.length > 0 ? listed : undefined);
    } catch (error) {
      console.warn("[进程登记] 保存后台任务失败:", error);
    }
  }

  function tellOfChange(): void {
    noteOpen();
    change.resolve();
    change = Promise.withResolvers();
    const now = JSON.stringify(list());
    if (now !== announced) announce();
    announced = now;
  }

  async function lookNow(): Promise<void> {
    const exited = running().filter((task) => task.hasExited());
    const known = [...commands];
    const table = scope.isUsed() ? await readProcessTable() : [];
    for (const task of exited) if (task.scope.membersIn(table).length === 0) task.onGone();
    for (const [toolUseId, { scope }] of known) if (scope.membersIn(table).length === 0) commands.delete(toolUseId);
    seen = await survey(scope, running(), table);
    for (const [task, ports] of seen.portsOfTasks) if (ports.length > 0) task.onListening();
    tellOfChange();
  }

  /** One look at a time, so that an older sight never replaces a newer one. False when the system has not answered. */
  const look = shareNextRun(async () => {
    try {
      await lookNow();
      return true;
    } catch (error) {
      console.warn("[进程登记] 查询进程失败:", error);
      return false;
    } finally {
      if (list().length > 0) lookAfter(Math.min(pauseMs * 1.5, LATEST_LOOK_MS));
    }
  });

  function lookAfter(ms: number): void {
    clearTimeout(timer);
    timer = setTimeout(() => void ((timer = undefined), look()), (pauseMs = ms)).unref();
  }

  function onEnded(task: Task): void {
    const ended = [...tasks.values()].filter((one) => one.status() !== "running" && one !== task);
    for (const { id } of ended.slice(0, 1 - ENDED_TASKS_KEPT)) tasks.delete(id);
    if (attended.has(task)) noteRead(task);
    else if (isClosing || task.status() === "stopped" || (task.isBackground && forgotten.has(task))) untold.add(task);
    else if (task.isBackground) {
      const waking = new AbortController();
      beingTold.set(task, waking);
      void wake(task, waking.signal)
        .catch(() => untold.add(task))
        .finally(() => (beingTold.delete(task), tellOfChange()));
    }
    tellOfChange();
  }

  /** What has ended so far wakes nobody. */
  const hush = () => beingTold.forEach((waking) => waking.abort());

  return {
    scope,
    list,
    open,
    look,
    /** A call has ended, and may have left something behind. However many do, the system is asked seldom. */
    lookInAWhile: () => void (timer ?? lookAfter(AFTER_CALL_MS)),
    running,
    awaited,

    add(order: TaskOrder): { task: Task; watch: CommandWatch } {
      const task: Task = createTask(order, () => onEnded(task));
      tasks.set(task.id, task);
      tellOfChange();
      lookAfter(FIRST_LOOK_MS);
      const onExit = (exitCode: number) => (task.onExit(exitCode), void look());
      return { task, watch: { onOutput: task.onOutput, onExit } };
    },

    noteCommand: (toolUseId: string, command: StartedCommand) => void commands.set(toolUseId, command),
    async leftBy(toolUseIds: ReadonlySet<string>): Promise<LeftRunning[]> {
      const asked = [...commands].filter(([toolUseId]) => toolUseIds.has(toolUseId));
      if (asked.length === 0) return [];
      const table = await readProcessTable();
      // A program with a window is the person's by now.
      const shown = new Set(table.filter(({ hasWindow }) => hasWindow).map(({ pid }) => pid));
      const isLeft = ({ scope }: StartedCommand) => scope.membersIn(table).some((pid) => !shown.has(pid));
      return asked.flatMap(([toolUseId, command]) => {
        if (!isLeft(command)) return [];
        const task = running().find((each) => each.toolUseId === toolUseId);
        async function end(): Promise<boolean> {
          if (task) return (await task.stop()).ok;
          const swept = await command.scope.stop(TIDY_UP_MS);
          void look();
          return swept !== "survived";
        }
        return { toolUseId, name: taskName(task ?? command), isService: task?.isService() ?? true, end };
      });
    },

    find(taskId: string): Task {
      const task = tasks.get(taskId);
      if (!task) throw noSuchTask(taskId);
      return task;
    },

    /** An end that comes during `work` is no news to the agent. */
    async attend<Value>(task: Task, work: () => Promise<Value>): Promise<Value> {
      attended.add(task);
      try {
        return await work();
      } finally {
        attended.delete(task);
      }
    },

    knowOnly(toolUseIds: ReadonlySet<string>): void {
      forgotten = new Set([...tasks.values(), ...beingTold.keys()].filter((task) => !toolUseIds.has(task.toolUseId)));
      // The news of a task that ended during the rewind waits for the rewind's end, and would wake the agent then.
      for (const [task, waking] of beingTold) if (forgotten.has(task)) waking.abort();
    },

    isAwaiting: (concerns: (task: Task) => boolean) => [...beingTold.keys(), ...awaited()].some(concerns),
    nextChange: () => change.promise,

    takeNews(): News[] {
      const told = [
        ...cutOff.map((task) => ({ text: newsOfCutOff(task), toolUseId: task.toolUseId })),
        ...[...untold].map((task) => ({ text: headingOf(task), toolUseId: task.toolUseId })),
      ];
      cutOff = [];
      untold.clear();
      noteOpen();
      return told.map(({ text, toolUseId }) => newsOfTask(text, toolUseId));
    },

    hush,
    tellLater(taskId: string): void {
      const task = tasks.get(taskId);
      if (task) untold.add(task);
      noteOpen();
    },

    async close(): Promise<void> {
      isClosing = true;
      hush();
      for (const task of running()) task.abandon();
      await scope.end();
      await look();
    },
  };
}

export const noSuchTask = (taskId: string) => new Error(`后台任务不存在或不属于当前会话: ${taskId}`);
