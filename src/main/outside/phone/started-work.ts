import type { PhoneWork } from "@riziro/shared/messages";
import type { PhonePorts } from "./ports";

/** What phones have set going. It outlasts their lines, so whoever sends one away is told of it. */
export function createStartedWork({ sessions, runs, person }: Pick<PhonePorts, "sessions" | "runs" | "person">) {
  const sessionsOf = new Map<string, Set<string>>();
  const runningOf = (phone: string) => [...(sessionsOf.get(phone) ?? [])].filter((id) => runs.isRunning(id));
  return {
    note(phone: string, sessionId: string): void {
      sessionsOf.set(phone, (sessionsOf.get(phone) ?? new Set()).add(sessionId));
    },
    list: (phone: string): PhoneWork[] =>
      runningOf(phone).map((sessionId) => ({ sessionId, title: sessions.getSession(sessionId)?.title ?? "" })),
    stop: (phone: string) => Promise.all(runningOf(phone).map((id) => person.stop(id))),
  };
}
