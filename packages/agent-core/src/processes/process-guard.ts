import { spawn } from "node:child_process";
import { randomUUID } from "node:crypto";
import type { Socket } from "node:net";
import path from "node:path";
import { setImmediate as nextTurn } from "node:timers/promises";
import { hasTree, startProcess, type OwnedProcess, type StartOptions } from "@riziro/desktop/processes";
import { startWatch } from "@riziro/shared";
import { jobOf } from "./jobs";
import { withLimitMark } from "./limit-mark";
import { MARK_VARIABLE, type ProcessEntry } from "./process-table";
import { membersOf, sweep, type Root, type SweepEnd } from "./sweep";
import type { WatcherNotice } from "./watcher";

/** The processes of a session, of one of its turns, or of one command, with everything that they start. */
export interface ProcessScope {
  /** As `startProcess`. Rejects once the scope has ended. */
  start(command: string, args: readonly string[], options?: StartOptions): Promise<OwnedProcess>;
  /** A scope that can be ended alone, and ends with this one at the latest. */
  openScope(): ProcessScope;
  /** Resolves when none of its processes is left, not even one that has left its group. Never rejects. */
  end(): Promise<void>;
  /** Ends what runs in it now, with this long to tidy up, and says how that went. It can be tried again. */
  stop(tidyUpMs: number): Promise<SweepEnd>;
  /** False as long as nothing has been started in it: then no table needs to be read. */
  isUsed(): boolean;
  membersIn(table: readonly ProcessEntry[]): number[];
}

const STOPPED = "任务已经停止，不再启动新的进程";
/** A watcher that ends later than this was ended by somebody. */
const SOUND_LIFE_MS = 1000;

/** The outermost scope. It ends with the host, also when that is killed. */
export type ProcessGuard = Pick<ProcessScope, "openScope" | "end">;

interface WatcherOptions {
  /** The built form of watcher.ts. */
  program: string;
  /** Where it notes what is running, for `endLeftRunning`. */
  recordsFolder: string;
}

/** Without a watcher nothing is ended after the host has been killed. */
export function createProcessGuard(watcherOptions?: WatcherOptions): ProcessGuard {
  const hostId = randomUUID();
  const hostMark = `${hostId}/`;
  const marks = new Map<Root, string>();
  let watcher: Socket | undefined;

  function tell(notice: WatcherNotice): void {
    watcher?.write(`${JSON.stringify(notice)}\n`);
  }

  function ensureWatcher(): void {
    if (watcher || !watcherOptions) return;
    const { program, recordsFolder } = watcherOptions;
    // Not one of the host's own processes, which end when it does. Nor one of the host that may have started this one.
    const child = spawn(process.execPath, [program, hostMark, path.join(recordsFolder, hostId)], {
      env: { ...process.env, [MARK_VARIABLE]: undefined },
      stdio: ["pipe", "ignore", "ignore"],
      detached: true,
      windowsHide: true,
    });
    const age = startWatch();
    const onLost = (reason: unknown) => {
      console.warn("[进程守护] 守护进程意外结束:", reason);
      watcher = undefined;
      // A watcher that cannot run here is tried again with the next command.
      if (age() > SOUND_LIFE_MS && marks.size > 0) ensureWatcher();
    };
    child.once("error", onLost).once("exit", onLost).unref();
    watcher = (child.stdin as Socket).on("error", () => {}).unref();
    for (const root of marks.keys()) tell({ root });
  }

  function createScope(mark: string, hasOuterEnded: () => boolean): ProcessScope {
    let ending: Promise<void> | undefined;
    let innerScopes = 0;
    const hasEnded = () => ending !== undefined || hasOuterEnded();

    const ownRoots = () => [...marks].filter(([, itsMark]) => itsMark.startsWith(mark)).map(([root]) => root);

    async function endAll(): Promise<void> {
      const roots = ownRoots();
      if (roots.length === 0) return;
      await sweep({ mark, roots });
      for (const root of roots) {
        marks.delete(root);
        tell({ forget: root });
      }
    }

    return {
      async start(command, args, options = {}) {
        if (hasEnded()) throw new Error(STOPPED);
        if (!watcher && watcherOptions) {
          ensureWatcher();
          // The host stands still for each new process, so others have their turn between two.
          await nextTurn();
          if (hasEnded()) throw new Error(STOPPED);
        }
        const startedAt = Date.now();
        const env = { ...(options.env ?? process.env), [MARK_VARIABLE]: mark };
        const launch = withLimitMark(command, args, env);
        const program = await startProcess(launch.command, launch.args, { ...options, env, job: jobOf(mark) });
        const root: Root = { pid: program.pid, startedAt, limitMark: launch.limitMark };
        marks.set(root, mark);
        tell({ root });
        void program.exited.then(() => {
          root.endedAt = Date.now();
          root.hasLeftGroup = hasTree(root.pid);
          if (marks.has(root)) tell({ root });
        });
        // The end came while the program was starting.
        if (hasEnded()) await endAll();
        return program;
      },
      stop: (tidyUpMs) => sweep({ mark, roots: ownRoots() }, tidyUpMs),
      isUsed: () => ownRoots().length > 0,
      membersIn: (table) => membersOf({ mark, roots: ownRoots() }, table),
      openScope: () => createScope(`${mark}${++innerScopes}/`, hasEnded),
      end: () => (ending ??= endAll().catch((error) => console.warn("[进程守护] 结束进程失败:", error))),
    };
  }

  return createScope(hostMark, () => false);
}
