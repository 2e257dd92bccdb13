/*
 * Starts and finishes runs in a ledger that is loaded, changed in memory and saved as a whole. The
 * state keeps just the open runs and the last event, which outcomes predicts and read takes from
 * the saved ledger. withNewRun and withFinishedRun build a new ledger from the old one, and each
 * adds one event through eventOf.
 */
import { layoutOf } from "@riziro/storage/root";
import { createRunLedgerStore, type RunLedgerFile } from "@riziro/storage/run-ledger";
import type { Subject } from "../subject";
import { freshName } from "../texts";

interface Runs {
  open: string[];
  /**
   * The run and the event with a blank between them, such as "run3 completed". It is missing until
   * the first event.
   */
  lastEvent?: string;
}

interface Step {
  run: string;
  event: "started" | "completed";
}

const MOST_OPEN = 6;

export const runLedger: Subject<Runs, Step> = {
  name: "run ledger",
  empty: { open: [] },

  propose({ open }, random) {
    // With no run open one has to start, and with six open one has to finish.
    const begins = open.length === 0 || (open.length < MOST_OPEN && random.onceIn(2));
    return begins
      ? { run: freshName("run", random), event: "started" }
      : { run: random.pick(open), event: "completed" };
  },

  outcomes({ open }, { run, event }) {
    // A started run goes to the end, just as withNewRun appends it, so both lists of open runs
    // keep the same order.
    const others = open.filter((other) => other !== run);
    return { done: { open: event === "started" ? [...others, run] : others, lastEvent: `${run} ${event}` } };
  },

  open(root) {
    const store = createRunLedgerStore(layoutOf(root).agentRunsPath);
    return {
      perform(step) {
        const ledger = store.load();
        // The save replaces what was loaded, so two steps must not overlap, or the later save
        // would drop the run or event of the earlier one.
        store.save(step.event === "started" ? withNewRun(ledger, step.run) : withFinishedRun(ledger, step.run));
      },
      read() {
        const { runs, events } = store.load();
        // An empty ledger has no last event. The key is then left out, as in the empty state.
        const last = events.at(-1);
        return {
          open: runs.filter(({ status }) => status === "running").map(({ id }) => id),
          ...(last && { lastEvent: `${last.runId} ${last.type}` }),
        };
      },
    };
  },
};

const schemaVersion = 1;

function withNewRun({ triggers, runs, events }: RunLedgerFile, id: string): RunLedgerFile {
  const createdAt = Date.now();
  const trigger = {
    schemaVersion,
    id: `trigger-${id}`,
    kind: "user_message",
    actor: { type: "user" },
    createdAt,
  } as const;
  // The run refers to the trigger by id, so both have to go into the same ledger.
  const run = { schemaVersion, id, triggerId: trigger.id, executorRef: "desktop", runtime: "pi", createdAt } as const;
  return {
    schemaVersion,
    triggers: [...triggers, trigger],
    runs: [...runs, { ...run, status: "running" }],
    events: [...events, eventOf(id, "started")],
  };
}

/**
 * What is not named here, the triggers among it, passes through unchanged.
 */
function withFinishedRun({ runs, events, ...ledger }: RunLedgerFile, id: string): RunLedgerFile {
  const finished = { status: "completed", finishedAt: Date.now() } as const;
  return {
    ...ledger,
    runs: runs.map((run) => (run.id === id ? { ...run, ...finished } : run)),
    events: [...events, eventOf(id, "completed")],
  };
}

/**
 * The id is made of run and type, so it is unique only while no run gets the same event twice.
 */
function eventOf(runId: string, type: string) {
  const run = { runId, executorRef: "desktop", runtime: "pi" };
  return { schemaVersion, id: `${runId} ${type}`, type, at: Date.now(), ...run } as const;
}
