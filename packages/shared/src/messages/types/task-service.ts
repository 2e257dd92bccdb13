/** A program that may hand in tasks. */
export interface TaskClient {
  name: string;
  pairedAt: number;
  /** The program's tasks may change files. */
  mayWrite: boolean;
}

/** How the service stands through which other programs of this machine hand tasks to the agent. */
export interface TaskServiceState {
  isEnabled: boolean;
  /** By a variable of the environment: it cannot be switched off here. */
  isForced: boolean;
  /** Where it listens, when it does. */
  address?: string | undefined;
  /** Why it does not. */
  failure?: string | undefined;
  /** What the tasks for this Riziro name as their target. */
  agentId: string;
  clients: TaskClient[];
}
