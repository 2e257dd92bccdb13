import { randomUUID } from "node:crypto";
import { createLineLog } from "@riziro/storage/files";
import { parseHarnessLine, type Happening, type HarnessDiagnostic, type HarnessEvent } from "./events";
import { foldHarnessEvents, hasEnded } from "./snapshot";

export type HarnessLogs = ReturnType<typeof createHarnessLogs>;

/** `takenBack` names the turns whose files have gone: what they have proven of them holds no more. */
export function createHarnessLogs(
  pathOf: (sessionId: string) => string,
  takenBack: (sessionId: string) => ReadonlySet<string> = () => new Set(),
) {
  const logOf = (sessionId: string) => createLineLog(pathOf(sessionId));
  /** Turns of this host's life that go on. */
  const atWork = new Set<string>();

  async function read(sessionId: string) {
    const events: HarnessEvent[] = [];
    const diagnostics: HarnessDiagnostic[] = [];
    let line = 0;
    for await (const lines of logOf(sessionId).readAll()) {
      for (const parsed of lines.map(parseHarnessLine)) {
        line++;
        if (parsed && "version" in parsed) events.push(parsed);
        else if (parsed) diagnostics.push({ line, ...parsed });
      }
    }
    return { events: withoutTurns(events, takenBack(sessionId)), diagnostics };
  }

  return {
    /** All of them are stored, or none. */
    append(sessionId: string, goalId: string, ...happenings: Happening[]): void {
      const heading = () => ({ version: 1, eventId: randomUUID(), timestamp: Date.now(), sessionId, goalId });
      logOf(sessionId).append(happenings.map((happening) => JSON.stringify({ ...heading(), ...happening })));
    },

    async load(sessionId: string) {
      const { events, diagnostics } = await read(sessionId);
      const snapshot = foldHarnessEvents(sessionId, events, diagnostics);
      // A host that was killed has written no end.
      for (const turn of snapshot.turns.values())
        if (!hasEnded(turn) && !atWork.has(turn.id)) turn.state = "interrupted";
      return snapshot;
    },

    /** Until the returned function is called. */
    showWork(turnId: string): () => void {
      atWork.add(turnId);
      return () => void atWork.delete(turnId);
    },

    /** A fork inherits the goals that were settled by then, under ids of its own. Answers how many events those are. */
    async fork(sourceId: string, targetId: string, cutoff: number): Promise<number> {
      const events = (await read(sourceId)).events.filter(({ timestamp }) => timestamp <= cutoff);
      const { goals } = foldHarnessEvents(sourceId, events);
      const ids = new Map<string, string>();
      const renamed = (id: string) => ids.get(id) ?? ids.set(id, randomUUID()).get(id)!;
      const copies = events
        .filter(({ goalId }) => goals.get(goalId)?.state === "settled")
        .map((event) => {
          const turn = "turnId" in event && event.turnId && { turnId: renamed(event.turnId) };
          const owner = { goalId: renamed(event.goalId), ...turn };
          const copy = { ...event, ...owner, eventId: randomUUID(), sessionId: targetId };
          if (event.type === "tool_fact_recorded") {
            const { fact } = event.payload;
            copy.payload = { fact: { ...fact, ...owner, id: renamed(fact.id) } };
          } else if (event.type === "verification_state_changed") {
            copy.payload = { ...event.payload, evidenceFactIds: event.payload.evidenceFactIds.map(renamed) };
          }
          return JSON.stringify(copy);
        });
      if (copies.length > 0) await logOf(targetId).replace(copies);
      return copies.length;
    },
  };
}

/** A turn has all that follows its beginning, and what was noted together with that. */
function withoutTurns(events: readonly HarnessEvent[], gone: ReadonlySet<string>): HarnessEvent[] {
  let turnId = "";
  const turns = events.map((event) => (event.type === "turn_started" ? (turnId = event.turnId) : turnId));
  for (const [place, { type }] of [...events.entries()].reverse()) {
    if (OPENINGS.includes(type)) turns[place] = turns[place + 1] ?? "";
  }
  return events.filter((_, place) => !gone.has(turns[place]!));
}

const OPENINGS: readonly HarnessEvent["type"][] = ["goal_created", "manual_candidate_continued"];
