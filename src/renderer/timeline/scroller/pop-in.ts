const freshMs = 5_000;
const replayMs = 10_000;
const mostSent = 20;
const mostDeadlines = 300;

/** Messages that this window has just sent and not yet shown. */
const sent = new Set<string>();
/** Until when a message that is drawn anew appears again with its movement. */
const replays = new Map<string, number>();
/** Until when a message appears without movement, for it has been seen under another id. */
const suppressed = new Map<string, number>();

type PopIn = "none" | "intent" | "fresh" | "replay";

interface AppearingMessage {
  id: string;
  role: string;
  createdAt?: number;
  now?: number;
}

/** How a user's message comes into view. Ask once, when it is created. */
export function decideUserMessagePopIn({ id, role, createdAt, now = Date.now() }: AppearingMessage): PopIn {
  if (role !== "user" || !id) return "none";
  if (isRunning(suppressed, id, now)) return "none";
  const isSent = sent.delete(id);
  if (!isSent && isRunning(replays, id, now)) return "replay";
  const age = now - (createdAt ?? -Infinity);
  const isFresh = age >= 0 && age <= freshMs;
  if (!isSent && !isFresh) return "none";
  setDeadline(replays, id, now);
  return isSent ? "intent" : "fresh";
}

/** Call it with the id under which a sent message is first shown. */
export function recordSentUserMessage(id: string): void {
  if (!id) return;
  sent.add(id);
  if (sent.size > mostSent) sent.delete(sent.values().next().value!);
}

/** For a message that is drawn anew under the id that the host has given it. */
export function renameUserMessage(oldId: string, newId: string, now = Date.now()): void {
  if (!oldId || !newId || oldId === newId) return;
  sent.delete(oldId);
  replays.delete(oldId);
  setDeadline(suppressed, newId, now);
}

function isRunning(deadlines: Map<string, number>, id: string, now: number): boolean {
  const deadline = deadlines.get(id);
  if (deadline === undefined) return false;
  if (deadline > now) return true;
  deadlines.delete(id);
  return false;
}

function setDeadline(deadlines: Map<string, number>, id: string, now: number) {
  deadlines.set(id, now + replayMs);
  if (deadlines.size <= mostDeadlines) return;
  for (const [key, deadline] of deadlines) if (deadline <= now) deadlines.delete(key);
  for (const key of deadlines.keys()) {
    if (deadlines.size <= mostDeadlines) break;
    deadlines.delete(key);
  }
}
