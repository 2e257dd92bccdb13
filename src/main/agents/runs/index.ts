/**
 * The turns of agents: who may start one, how it runs and ends, and how the windows hear of it.
 *
 * A turn is one thing, whatever the runtime and whoever asked for it. It owns its session and its processes until
 * `run_idle`. Each message is stamped once, so window and log hold the same one; partial ones are only shown. A stop, a
 * quit or a crash leaves a record of the interruption, and a lost runtime session is replaced by one that is told the
 * history.
 *
 * `deliver` gives a session a message, whether it is idle, running or waiting. `runUnattended` is for turns without a
 * window: each trigger has one run in the ledger, where it is read after a crash how it ended, and nothing runs twice
 * on a guess.
 */
import { join } from "node:path";
import type { PageMessages } from "@riziro/desktop";
import { createGrowingReplies } from "@riziro/storage/growing-replies";
import { createRunLedgerStore } from "@riziro/storage/run-ledger";
import type { SDKMessage } from "@riziro/shared/agent-messages";
import type { RiziroEvent } from "@riziro/shared/messages";
import { waitingSessions } from "@riziro/shared/permissions";
import type { ToolServer } from "../agent-setup";
import type { TurnCompanion } from "./companions";
import { createRunEntries, type RunEntries } from "./entries";
import { registerRunHandlers } from "./handlers";
import { closeInterruptedRuns } from "./interrupted-runs";
import { createRunLedger, type RunLedger } from "./ledger/run-ledger";
import { createPersonActions, type PersonActions } from "./person";
import type { RouteModel, RunsPorts } from "./ports";
import { createRunStream, type RunStream } from "./stream";
import { createSavingNews } from "./stream/saving-news";
import { createSessionTitles } from "./titles";
import { createTurns, type Turns } from "./turn";
import type { StopReason } from "./turn/outcome";
import { createSpending, type Spending } from "./turn/spending";
import { createUnattendedRuns, outcomeOf, type RunUnattended } from "./unattended-run";

export type { AccompaniedTurn, TurnHooks, TurnCompanion, TurnListener, TurnSession } from "./companions";
export type { PersonActions } from "./person";
export type { RunChannel, RunsPorts } from "./ports";
export type { RunRequest } from "./request/run-request";
export type { TaskContext } from "./request/task-context";
export type { Asker, SessionOwner } from "./turn";
export type { RunStream } from "./stream";
export type { UnattendedOutcome } from "./unattended-run";

export interface Runs extends RunEntries {
  person: PersonActions;
  /** From now on it goes along with every turn of every session. */
  addCompanion(companion: TurnCompanion): void;
  /** What agents can do beside what their runtimes bring along. */
  readonly toolServers: ToolServer[];
  addTools(...servers: ToolServer[]): void;
  /** From now on each turn asks the model that this names. The session keeps the person's choice. */
  routeModels(route: RouteModel): void;
  /** A turn that nobody watches, to its very end. */
  runUnattended: RunUnattended;
  isRunning(sessionId: string): boolean;
  /**
   * A turn can begin by itself: the session is idle, or its agent has answered and only waits for background work, and the
   * person has written nothing that is about to be sent.
   */
  isReady(sessionId: string): boolean;
  /** Whatever begins by itself waits where this says that the person comes first. */
  givePrecedence(comesFirst: (sessionId: string) => boolean): void;
  /** What was done up to now no longer counts toward the person's limits. Messages of theirs say so by themselves. */
  spokenTo: Spending["spokenTo"];
  /** Nobody but the person can have the session go on. */
  isAtLimit(sessionId: string): boolean;
  findRunByTrigger: RunLedger["findByTrigger"];
  /** How a run in the ledger has ended, if that can be said. */
  outcomeOf: typeof outcomeOf;
  /** Wherever the session's turns run. Resolves when it is free again. */
  stop(sessionId: string, reason: StopReason): Promise<unknown>;
  /** The turn that has the session now. */
  ownerOf: Turns["ownerOf"];
  emitEvent(sessionId: string, event: RiziroEvent): void;
  /** Hears all that the turns of all sessions tell. */
  follow: RunStream["follow"];
  /** Closes the runs that an earlier process left open, once. */
  initializeAgentRunLedger(): void;
  /** Somebody else has run agents meanwhile, and may have left runs open. */
  readLedgerAgain(): void;
  /** At the quit: every running turn ends, and its session says why. */
  stopAll(): Promise<unknown>;
  registerHandlers(messages: PageMessages): void;
}

export function createRuns(given: Omit<RunsPorts, "companions" | "toolServers" | "routeModel">): Runs {
  const companions: TurnCompanion[] = [];
  const toolServers: ToolServer[] = [];
  let route: RouteModel = (_, chosen) => chosen;
  let personComesFirst = (_: string) => false;
  const ports: RunsPorts = { ...given, companions, toolServers, routeModel: (...asked) => route(...asked) };
  const { layout, sessions, locks, approvals, windows, isOnCore, coreOf } = ports;
  const { isRunning } = locks;
  const bindingLogPath = join(layout.diagnosticsDir, "stream-binding.log");
  const stream = createRunStream({ windows, bindingLogPath, isActive: isRunning, contextUsage: ports.contextUsage });
  const ledger = createRunLedger(createRunLedgerStore(layout.agentRunsPath));
  const growing = createGrowingReplies<SDKMessage[]>(join(layout.growingRepliesDir, "agents"));
  const titles = createSessionTitles(ports, stream);
  const spending = createSpending(ports);
  const turns = createTurns({ ports, stream, ledger, spending, growing }, titles.autoGenerateTitle);
  const tellOfSaving = createSavingNews((sessionId, status, message) =>
    stream.emitEvent(sessionId, { type: "session_persistence", status, ...(message && { message }) }),
  );
  sessions.followSaving(tellOfSaving);
  locks.addTenant({
    release(sessionId) {
      approvals.forgetSession(sessionId);
      stream.forget(sessionId);
      spending.forget(sessionId);
    },
  });

  let isLedgerInitialized = false;
  function initializeAgentRunLedger(): void {
    if (!isLedgerInitialized) closeInterruptedRuns(ledger, sessions, growing);
    isLedgerInitialized = true;
  }
  const entries = createRunEntries(turns, {
    locks,
    isOnCore,
    coreOf,
    closeInterruptedRuns: initializeAgentRunLedger,
  });
  const person = createPersonActions({ ...ports, entries, turns });
  const stop: Runs["stop"] = async (sessionId, reason) =>
    isOnCore(sessionId) ? coreOf(sessionId).stop(sessionId) : turns.ownerOf(sessionId)?.stopAndWait(reason);

  return {
    ...entries,
    person,
    addCompanion: (companion) => void companions.push(companion),
    toolServers,
    addTools: (...servers) => void toolServers.push(...servers),
    routeModels: (given) => void (route = given),
    isRunning,
    isReady: (id) =>
      (turns.ownerOf(id)?.isWaiting ?? true) && sessions.refusalFor(id) === undefined && !personComesFirst(id),
    givePrecedence: (given) => void (personComesFirst = given),
    spokenTo: spending.spokenTo,
    isAtLimit: (id) => spending.reachedLimit(id) !== undefined,
    findRunByTrigger: ledger.findByTrigger,
    outcomeOf,
    runUnattended: createUnattendedRuns({
      runAgentHeadless: entries.runAgentHeadless,
      findByTrigger: ledger.findByTrigger,
      stop: (sessionId) => stop(sessionId, "user"),
      isWaiting: (sessionId) => turns.ownerOf(sessionId)?.isWaiting === true,
      waitsForPerson: (sessionId) =>
        isOnCore(sessionId)
          ? coreOf(sessionId).waitsForPerson(sessionId)
          : waitingSessions(approvals.pendingRequests()).has(sessionId),
    }),
    stop,
    ownerOf: turns.ownerOf,
    emitEvent: stream.emitEvent,
    follow: stream.follow,
    initializeAgentRunLedger,
    readLedgerAgain: () => void (isLedgerInitialized = false),
    stopAll: () => Promise.all([locks.close(), turns.stopAll()]),
    registerHandlers: (messages) => registerRunHandlers(messages, { ...ports, person, turns, stream, titles }),
  };
}
