/**
 * Quitting happens in three passes of the same quit request. The first two cancel the request, do their bounded
 * work and ask again; the third stops every service without waiting for it.
 */
import { messageOf } from "@riziro/shared";

interface QuitTask {
  label: string;
  run(): unknown;
}

export interface QuitTable {
  /** Pass 1: leave the network in order. */
  remoteCleanup: QuitTask[];
  /** Pass 2: what must reach the disk. */
  flush: QuitTask[];
  /** Pass 3: stopped in this order, none awaited. */
  services: QuitTask[];
}

/** Budget of the whole first pass. */
const QUIT_CLEANUP_BUDGET_MS = 3000;
/** Budget of the whole second pass. */
export const QUIT_FLUSH_BUDGET_MS = 1500;

/** Something would be lost with the program, and the person has not given it up. */
export interface QuitHold {
  holds(): boolean;
  /** Whether the end may go on. Once it has begun the program is no longer whole, and nobody can decide to stay. */
  ask(moment: { hasBegun: boolean }): Promise<boolean>;
}

interface QuitPassesPorts {
  table: QuitTable;
  hold: QuitHold;
  askToQuitAgain(): void;
  recordEvent(name: string, fields?: Record<string, unknown>): void;
}

interface QuitPasses {
  /** Set from the third pass on, or by an order from outside: windows close without asking the close policy. */
  readonly isQuitting: boolean;
  /** Somebody has asked for the end. */
  readonly hasBegun: boolean;
  markQuitting(): void;
  onQuitRequested(quit: { cancel(): void }): void;
}

export function createQuitPasses({ table, hold, askToQuitAgain, recordEvent }: QuitPassesPorts): QuitPasses {
  let isQuitting = false;
  let hasBegun = false;

  const remoteCleanup = createPass(
    async () => {
      const result = await runWithin(QUIT_CLEANUP_BUDGET_MS, table.remoteCleanup);
      logOutcome("[quit] Remote service cleanup:", result);
      recordEvent("quit.remote-cleanup", { ...result, timeoutMs: QUIT_CLEANUP_BUDGET_MS });
    },
    () => askToQuitAgain(),
  );
  const flush = createPass(
    async () => {
      const result = await runWithin(QUIT_FLUSH_BUDGET_MS, table.flush);
      if (result.outcome !== "completed") {
        logOutcome(`[退出] 会话持久化 flush 未完成 (${result.outcome})，继续退出`, result);
      }
    },
    () => askToQuitAgain(),
  );

  return {
    get isQuitting() {
      return isQuitting;
    },
    get hasBegun() {
      return hasBegun;
    },
    markQuitting() {
      isQuitting = true;
    },
    onQuitRequested(quit) {
      if (hold.holds()) {
        quit.cancel();
        void hold.ask({ hasBegun }).then((mayGoOn) => mayGoOn && askToQuitAgain());
        return;
      }
      hasBegun = true;
      for (const pass of [remoteCleanup, flush]) {
        if (pass.isDone) continue;
        quit.cancel();
        pass.start();
        return;
      }
      isQuitting = true;
      recordEvent("quit.cleanup-start");
      for (const service of table.services.splice(0)) void runLogged(service);
    },
  };
}

function createPass(work: () => Promise<void>, whenDone: () => void) {
  let state: "waiting" | "running" | "done" = "waiting";
  return {
    get isDone() {
      return state === "done";
    },
    /** A second request during the pass changes nothing. */
    start() {
      if (state !== "waiting") return;
      state = "running";
      void work().finally(() => {
        state = "done";
        whenDone();
      });
    },
  };
}

/** Side by side, so that one that hangs costs the others nothing; the first failure is the outcome. */
async function runWithin(budgetMs: number, tasks: readonly QuitTask[]) {
  const unfinished = new Set(tasks);
  async function runAll(): Promise<void> {
    const results = await Promise.allSettled(
      tasks.map(async (task) => {
        await task.run();
        unfinished.delete(task);
      }),
    );
    const failures = results.flatMap((result, index) => {
      if (result.status === "fulfilled") return [];
      console.error(`[退出] ${tasks[index]?.label} 失败:`, result.reason);
      return [result.reason as unknown];
    });
    if (failures.length > 0) throw failures[0];
  }
  const result = await raceWithTimeout(runAll(), budgetMs);
  if (result.outcome !== "timeout") return result;
  return { ...result, unfinished: Array.from(unfinished, ({ label }) => label) };
}

async function runLogged(task: QuitTask): Promise<void> {
  try {
    await task.run();
  } catch (error) {
    console.error(`[退出] ${task.label} 失败:`, error);
  }
}

function logOutcome(text: string, result: TimedOutcome): void {
  if (result.outcome === "completed") console.info(text, result);
  else console.error(text, result);
}

type TimedOutcome =
  { outcome: "completed" | "timeout"; elapsedMs: number } | { outcome: "failed"; elapsedMs: number; error: string };

/** Never fails and never keeps the process alive; what the task does after the budget is ignored. */
function raceWithTimeout(task: Promise<unknown>, budgetMs: number): Promise<TimedOutcome> {
  const startedAt = performance.now();
  const elapsedMs = () => Math.round(performance.now() - startedAt);
  return new Promise((resolve) => {
    const timer = setTimeout(() => resolve({ outcome: "timeout", elapsedMs: elapsedMs() }), budgetMs);
    timer.unref();
    task.then(
      () => {
        clearTimeout(timer);
        resolve({ outcome: "completed", elapsedMs: elapsedMs() });
      },
      (error: unknown) => {
        clearTimeout(timer);
        const message = messageOf(error);
        resolve({ outcome: "failed", elapsedMs: elapsedMs(), error: message });
      },
    );
  });
}
