/** Sessions that come from another computer join the list, all at once, when the files of each are in their place. */
import type { SessionIndexStore } from "@riziro/session-store/sessions";
import type { Announcements } from "./announcements";
import type { Folders } from "./folders";
import type { ForeignSession, PlaceSession, StoredAgentSession } from "./interface";
import type { SessionsPorts } from "./ports";
import { isSessionId, timeOf, type HeldSession } from "./projects/held-sessions";
import type { Workspaces } from "./workspaces";

interface AdoptionParts extends Pick<SessionsPorts, "presets"> {
  index: SessionIndexStore;
  workspaces: Workspaces;
  folders: Pick<Folders, "of">;
  announce: Announcements;
  isBeingDeleted(id: string): boolean;
  /** It stands in the list, and nobody works in it, but its conversation is not on the disk. */
  hasLostLog(id: string): boolean;
  logWasExchanged(id: string): void;
}

/** Answers the ids of those that are new here, or have their conversation back. */
export async function adoptSessions(
  given: readonly ForeignSession[],
  place: PlaceSession,
  parts: AdoptionParts,
): Promise<string[]> {
  const { index, workspaces, folders, announce, presets } = parts;
  index.assertWritable();
  const { changeableFields, originOf, ownHistoryOf, presetOf } = await import("./projects/imported-fields");
  const known = new Map(index.read().sessions.map((session) => [session.id.toLowerCase(), session]));
  const isHeld = (one: ForeignSession): one is ForeignSession & { record: HeldSession } =>
    isSessionId(one.record["id"]);
  const held = given.filter(isHeld).filter(({ record: { id } }) => !parts.isBeingDeleted(id));
  const wanted = held.filter(({ record: { id } }) => !known.has(id.toLowerCase()));
  const comeAlong = new Set(wanted.map(({ record }) => record.id));
  const lost = held.flatMap(({ record: { id }, hasMessages }) => {
    const session = known.get(id.toLowerCase());
    return session && hasMessages && parts.hasLostLog(session.id) ? [session] : [];
  });

  if (wanted.length + lost.length === 0) return [];
  // Logs without any list would look like a lost one.
  index.write(index.read());

  // The time in the archive begins anew, or what has just come would be cleaned away.
  const sinceNow = ({ archived }: Pick<StoredAgentSession, "archived">) => archived && { archivedAt: Date.now() };
  const completed = new Map<string, Partial<StoredAgentSession>>();
  const newcomers: StoredAgentSession[] = [];

  async function placeAll(): Promise<void> {
    for (const session of lost) {
      const memory = await place(session, folders.of(session), true);
      parts.logWasExchanged(session.id);
      completed.set(session.id, { ...sinceNow(session), ...memory });
    }
    for (const { record, workspaceId, attachedDirectories, attachedFiles } of wanted) {
      const preset = presetOf(record, presets(), workspaces.known(workspaceId).slug);
      const session: StoredAgentSession = {
        id: record.id,
        title: "",
        createdAt: Date.now(),
        updatedAt: 0,
        revision: timeOf(record["revision"]),
        ...preset,
        ...originOf(record, (id) => comeAlong.has(id) || known.has(id.toLowerCase())),
        ...ownHistoryOf(record),
        ...changeableFields(record, preset?.permissionMode),
        ...(attachedDirectories.length > 0 && { attachedDirectories }),
        ...(attachedFiles.length > 0 && { attachedFiles }),
        agentRuntimeLocked: true,
        workspaceId,
        storageLayout: "managed",
      };
      const memory = await place(session, folders.of(session), false);
      newcomers.push({ ...session, ...sinceNow(session), ...memory });
    }
  }

  /** Somebody may have changed the list while files were moved. */
  function listPlaced(): string[] {
    const list = index.read();
    const now = new Set(list.sessions.map(({ id }) => id.toLowerCase()));
    const added = newcomers.filter(({ id }) => !now.has(id.toLowerCase()));
    const sessions = list.sessions.map((session) => ({ ...session, ...completed.get(session.id) }));
    index.write({ ...list, sessions: [...sessions, ...added] });
    announce.manyChanged();
    return [...completed.keys(), ...added.map(({ id }) => id)];
  }

  try {
    await placeAll();
  } catch (error) {
    // Those that are in their place already count: the next import would lay them aside as nobody's.
    listPlaced();
    throw error;
  }
  return listPlaced();
}
