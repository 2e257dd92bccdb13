import { acquireCoreExecutionLock, otherOwnerOf } from "./execution-lock";

/** Who works with the data of a root: one process at a time, the one that holds its execution lock. */
export interface RootOwnership {
  readonly isOurs: boolean;
  /** Throws while another process has it. */
  take(): void;
  /** From now on another process can take it. */
  giveUp(): void;
  /** The other process that has it. */
  otherOwner(): number | undefined;
}

export function createRootOwnership(root: string): RootOwnership {
  let release: (() => void) | undefined;
  return {
    get isOurs() {
      return release !== undefined;
    },
    take: () => void (release ??= acquireCoreExecutionLock(root)),
    giveUp() {
      release?.();
      release = undefined;
    },
    otherOwner: () => otherOwnerOf(root),
  };
}
