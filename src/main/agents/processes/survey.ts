/**
 * What runs of a session, as the system sees it. Only who descends from a command of the session counts: neither a
 * folder nor a port nor a name makes a process the agent's.
 */
import { describeProcesses, membersOf, type ProcessEntry, type ProcessScope } from "@riziro/agent-core/processes";
import type { SessionProcess } from "@riziro/shared/messages";
import type { Task } from "./task";

export interface Survey {
  portsOfTasks: Map<Task, number[]>;
  /** Trees that commands have left behind, each under its topmost process. */
  leftovers: SessionProcess[];
}

export async function survey(scope: ProcessScope, tasks: readonly Task[], table: ProcessEntry[]): Promise<Survey> {
  const ofTasks = new Map(tasks.map((task) => [task, task.scope.membersIn(table)]));
  const taken = new Set([...ofTasks.values()].flat());
  const others = new Set(scope.membersIn(table).filter((pid) => !taken.has(pid)));
  // A child of the host is a runtime's program, or a command whose call is still waited for.
  const tops = table.filter(({ pid, parent }) => others.has(pid) && !others.has(parent) && parent !== process.pid);
  const trees = new Map(tops.map(({ pid }) => [pid, membersOf({ roots: [{ pid, startedAt: Date.now() }] }, table)]));

  const details = await describeProcesses([...new Set([...taken, ...[...trees.values()].flat()])]);
  const portsOf = (pids: number[]) => [
    ...new Set(details.flatMap(({ pid, ports }) => (pids.includes(pid) ? ports : []))),
  ];
  return {
    portsOfTasks: new Map([...ofTasks].map(([task, pids]) => [task, portsOf(pids)])),
    leftovers: details.flatMap((one) => {
      const tree = trees.get(one.pid);
      return tree ? [{ ...one, ports: portsOf(tree), isService: true }] : [];
    }),
  };
}
