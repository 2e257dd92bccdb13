/** What runs on a Core, for those here who have no window there: as they would hear and steer a turn of this desktop. */
import type { PersonAnswer } from "@riziro/shared/messages";
import { answerOnWire, fromWire } from "@riziro/shared/permissions";
import type { Approvals } from "../../../agents/approvals";
import type { SessionOwner, TurnListener, TurnSession } from "../../../agents/runs";
import type { AskedCore } from "./asked-core";

export type Follow<Listener> = (listener: Listener) => () => void;

/** Hears both. */
export const both =
  <Listener>(mine: Follow<Listener>, theirs: Follow<Listener>): Follow<Listener> =>
  (listener) => {
    const releases = [mine(listener), theirs(listener)];
    return () => releases.forEach((release) => release());
  };

/** Has the listener go along with the turns that are told of. */
export function goAlong(
  follow: AskedCore["follow"],
  listener: TurnListener,
  sessionOf: (told: TurnSession) => TurnSession | undefined = (told) => told,
): void {
  // Hooks of the turns joined so far, by the id that follow hands over. A turn whose start was not
  // heard, or that sessionOf turned down, has no entry, so its messages and completions are
  // dropped.
  const joined = new Map<string, ReturnType<TurnListener["begin"]>>();
  follow((id, payload) => {
    const hooks = joined.get(id);
    if (payload.kind === "sdk_message") hooks?.hear?.(payload.message);
    else if (payload.kind === "run_complete") {
      // A completion with background tasks pending goes to answered and keeps the entry, so later
      // messages are still heard. One without them deletes the entry and goes to end; hooks was
      // looked up before that, so the call still has its target.
      const isOver = !payload.completion.backgroundTasksPending;
      if (isOver) joined.delete(id);
      hooks?.[isOver ? "end" : "answered"]?.(payload.completion);
    } else if (payload.kind === "riziro_event" && payload.event.type === "external_run_started") {
      const { initiator, title = "", workspaceId } = payload.event;
      const session = sessionOf({ id, title, ...(workspaceId && { workspaceId }) });
      if (session) joined.set(id, listener.begin({ session, request: { ...(initiator && { initiator }) } }));
    }
  });
}

export const followApprovals =
  (follow: AskedCore["follow"]): Approvals["follow"] =>
  (listener) =>
    follow((id, payload) => {
      // Payloads that are no riziro_event, and events that fromWire gives nothing for, do not
      // reach the listener.
      const event = payload.kind === "riziro_event" ? fromWire(payload.event) : undefined;
      if (event) listener(id, event);
    });

export function answerOn(core: Pick<AskedCore, "ask">, given: PersonAnswer): Promise<void> {
  const { name, answer } = answerOnWire(given);
  return core.ask(name, answer as never);
}

/** Who keeps the session busy there. */
export function ownerOn(
  core: AskedCore,
  id: string,
): Pick<SessionOwner, "isWaiting" | "isStopping" | "released"> | undefined {
  if (!core.isRunning(id)) return undefined;
  // One reading gives both flags below, so they cannot contradict each other. They stay as they
  // were at this moment.
  const rest = core.restOf(id);
  return {
    isWaiting: rest === "waiting",
    isStopping: rest === "stopping",
    // A getter, so untilIdle is asked only when somebody reads released, and anew at each reading.
    get released() {
      return core.untilIdle(id);
    },
  };
}
