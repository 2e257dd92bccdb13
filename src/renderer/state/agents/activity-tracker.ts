import { requestsIn, waitingSessions } from "@riziro/shared/permissions";
import { atom } from "jotai";
import { desktopAPI } from "../../lib/desktop-api";
import { markCore, type Store } from "../core-target/core-target-atoms";
import { openWindowsAtom, windowBootstrapAtom } from "../window/window-atoms";
import { isAtWork } from "./children";
import { isRunExpected, settleRun } from "./run-commands";
import { agentSessionsAtom } from "./session-list";
import { agentStateOf, followedSessionIdsAtom, workingSessionsAtom } from "./session-state";
import { settleAgentStreamingState, type AgentStreamingState } from "./stream-state";

/** So long a run that the host does not know may still be one whose start or end is on its way. */
const patienceMs = 5_000;

/** Sessions that other windows show, and children at work, which one of them may follow. */
const sessionsElsewhereAtom = atom((get): readonly string[] => {
  const ownId = get(windowBootstrapAtom)?.windowId;
  const others = get(openWindowsAtom).filter(({ id }) => id !== ownId);
  if (!ownId || others.length === 0) return [];
  const shown = others.flatMap(({ sessions }) => sessions.filter(({ type }) => type === "agent"));
  return [
    ...shown.map(({ sessionId }) => sessionId),
    ...get(agentSessionsAtom)
      .filter(isAtWork)
      .map(({ id }) => id),
  ];
});

/**
 * Knows which sessions the host runs, also those that other windows follow, and ends a run that is shown although the
 * host has none: a lost report must not leave a session busy for ever.
 */
export function trackActivity(store: Store) {
  const sightings = new Map<string, { stream: AgentStreamingState; at: number }>();
  /** What was last asked or heard of each session. An answer that something newer has overtaken is dropped. */
  const newest = new Map<string, object>();
  const asked = new Set<string>();

  function note(sessionId: string, isActive: boolean): void {
    newest.delete(sessionId);
    if (isActive) store.set(followedSessionIdsAtom, (ids) => (ids.includes(sessionId) ? ids : [...ids, sessionId]));
    const state = agentStateOf(sessionId);
    store.set(state.isActive, isActive);
    // A stop that came after the run's last word gets no end of its own.
    const { running, stopping, backgroundWaiting } = store.get(state.stream);
    if (!isActive && (stopping || backgroundWaiting) && !running) store.set(state.stream, settleAgentStreamingState);
  }

  /** Answers what the host has said, also when something newer has overtaken that. */
  async function check(sessionId: string): Promise<boolean> {
    const question = {};
    newest.set(sessionId, question);
    const isSameCore = markCore(store);
    const isActive = await desktopAPI.getAgentSessionActivity(sessionId).catch(() => undefined);
    if (isActive === undefined || !isSameCore()) return false;
    if (newest.get(sessionId) === question) take(sessionId, isActive);
    return isActive;
  }

  function take(sessionId: string, isActive: boolean): void {
    note(sessionId, isActive);
    const state = agentStateOf(sessionId);
    const stream = store.get(state.stream);
    const sighting = sightings.get(sessionId);
    if (isActive && !stream.running) void checkElsewhere(sessionId);
    if (isActive || !stream.running || isRunExpected(sessionId)) sightings.delete(sessionId);
    else if (sighting?.stream !== stream) sightings.set(sessionId, { stream, at: performance.now() });
    else if (performance.now() - sighting.at >= patienceMs) settleRun(store, sessionId);
  }

  /** Another window follows the run, and hears alone what it asks. */
  async function checkElsewhere(sessionId: string): Promise<void> {
    const pending = await desktopAPI.getPendingRequests().catch(() => undefined);
    if (!pending) return;
    store.set(agentStateOf(sessionId).waitsElsewhere, waitingSessions(requestsIn(pending)).has(sessionId));
  }

  /** What other windows follow has begun unheard when this one opens. Later changes are told to all. */
  function checkUnasked(): void {
    const unasked = store.get(sessionsElsewhereAtom).filter((id) => !asked.has(id));
    for (const sessionId of unasked) void check(sessionId);
    unasked.forEach((id) => asked.add(id));
  }

  function checkWorking(): void {
    if (document.visibilityState !== "visible") return;
    for (const sessionId of store.get(workingSessionsAtom).keys()) void check(sessionId);
  }

  const timer = setInterval(checkWorking, patienceMs);
  document.addEventListener("visibilitychange", checkWorking);
  const unfollow = store.sub(sessionsElsewhereAtom, checkUnasked);
  const unsubscribe = desktopAPI.onAgentSessionActivityInvalidated(({ sessionId }) => void check(sessionId));
  return {
    note,
    check,
    dispose: () => {
      clearInterval(timer);
      document.removeEventListener("visibilitychange", checkWorking);
      unfollow();
      unsubscribe();
      newest.clear();
    },
  };
}
