import { createLineLog } from "./line-log";

/**
 * What a log has of another copy of the same conversation: all of it, only its beginning, nothing, or they have parted and
 * each holds something of its own.
 */
type LogRelation = "complete" | "behind" | "lost" | "parted";

/** Computers write paths and long texts into a line each in its own way, so messages are compared by their ids. */
export async function compareLogs(own: string, other: string): Promise<LogRelation> {
  // Mostly nothing has changed, and logs are long.
  const lastId = await lastIdIn(own);
  if (lastId !== undefined && lastId === (await lastIdIn(other))) return "complete";
  const [ownIds, otherIds] = [await idsIn(own), await idsIn(other)];
  const known = new Set(ownIds);
  if (otherIds.every((id) => known.has(id))) return "complete";
  // As a power cut can leave it, with no bytes or with nothing but zeros.
  if (ownIds.length === 0) return "lost";
  return ownIds.every((id, place) => id === otherIds[place]) ? "behind" : "parted";
}

async function lastIdIn(path: string): Promise<string | undefined> {
  const { lines } = await createLineLog(path).readPage(1);
  return lines.flatMap(idOf)[0];
}

async function idsIn(path: string): Promise<string[]> {
  const ids: string[] = [];
  for await (const lines of createLineLog(path).readAll()) ids.push(...lines.flatMap(idOf));
  return ids;
}

/** Of a session's message or a chat's. Old ones have none. What a crash has torn is no message, and nothing goes with it. */
function idOf(line: string): string[] {
  try {
    const { uuid, id } = JSON.parse(line) as { uuid?: unknown; id?: unknown };
    const own = uuid ?? id;
    return [typeof own === "string" ? own : line];
  } catch {
    return [];
  }
}
