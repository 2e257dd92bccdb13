import { relative, sep } from "node:path";
import { handOver, refuseIn } from "../files";
import { finishSoon } from "../work";
import { acquireCoreExecutionLock, otherOwnerOf } from "./execution-lock";
import { rootPlaceOf } from "./places";

/**
 * Who works with the data of a root: one process at a time, the one that holds its execution lock. In every other one the
 * data is away, and the stores refuse to change it (`files/away.ts`).
 */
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
  refuseIn(root, (path) => {
    if (release || !path.startsWith(root + sep)) return undefined;
    return rootPlaceOf(relative(root, path).replaceAll(sep, "/"))?.refusal;
  });
  return {
    get isOurs() {
      return release !== undefined;
    },
    take: () => void (release ??= acquireCoreExecutionLock(root)),
    giveUp() {
      if (!release) return;
      // Afterwards it would be refused.
      finishSoon();
      handOver(root);
      release();
      release = undefined;
    },
    otherOwner: () => otherOwnerOf(root),
  };
}
