/** Sessions that come from another computer join the list, all at once, when the files of each are in their place. */
import { existsSync, statSync } from "node:fs";
import { compareLogs } from "@riziro/session-store/files";
import type { SessionIndexStore } from "@riziro/session-store/sessions";
import type { Announcements } from "./announcements";
import type { Folders } from "./folders";
import type { AdoptedSessions, ForeignSession, PlaceSession, StoredAgentSession } from "./interface";
import type { SessionsPorts } from "./ports";
import { isNewer, isSessionId, timeOf, type HeldSession } from "./projects/held-sessions";
import { withoutRuntime } from "./record-rules";
import type { Workspaces } from "./workspaces";

interface AdoptionParts extends Pick<SessionsPorts, "presets"> {
  index: SessionIndexStore;
  workspaces: Workspaces;
  folders: Pick<Folders, "of">;
  announce: Announcements;
  isBeingDeleted(id: string): boolean;
  /** Where its messages lie or should lie, as long as nobody works in it and its project is there. */
  logAtRest(id: string): string | undefined;
  logWasExchanged(id: string): void;
}

export async function adoptSessions(
  given: readonly ForeignSession[],
  place: PlaceSession,
  parts: AdoptionParts,
): Promise<AdoptedSessions> {
  const { index, workspaces, folders, announce, presets } = parts;
  index.assertWritable();
  const { changeableFields, originOf, ownHistoryOf, presetOf } = await import("./projects/imported-fields");
  const known = new Map(index.read().sessions.map((session) => [session.id.toLowerCase(), session]));
  const isHeld = (one: ForeignSession): one is ForeignSession & { record: HeldSession } =>
    isSessionId(one.record["id"]);
  const held = given.filter(isHeld).filter(({ record: { id } }) => !parts.isBeingDeleted(id));
  const wanted = held.filter(({ record: { id } }) => !known.has(id.toLowerCase()));
  const comeAlong = new Set(wanted.map(({ record }) => record.id));
  const behind: [StoredAgentSession, HeldSession][] = [];
  const partedTitles: string[] = [];
  for (const { record, log, isOwn } of held) {
    const session = known.get(record.id.toLowerCase());
    const own = session && parts.logAtRest(session.id);
    if (!own || statSync(log).size === 0) continue;
    if (!existsSync(own)) behind.push([session, record]);
    else {
      const relation = await compareLogs(own, log);
      // What a rewind has taken back here is not what went on elsewhere.
      const wentOn = isNewer(record, { ...session }) || statSync(log).mtimeMs > statSync(own).mtimeMs;
      if (relation === "behind" && wentOn && isOwn) behind.push([session, record]);
      else if (relation !== "complete") partedTitles.push(session.title);
    }
  }

  if (wanted.length + behind.length === 0) return { ids: [], partedTitles };
  // Logs without any list would look like a lost one.
  index.write(index.read());

  // The time in the archive begins anew, or what has just come would be cleaned away.
  const sinceNow = ({ archived }: Pick<StoredAgentSession, "archived">) => archived && { archivedAt: Date.now() };
  const completed = new Map<string, (session: StoredAgentSession) => StoredAgentSession>();
  const newcomers: StoredAgentSession[] = [];

  async function placeAll(): Promise<void> {
    for (const [session, record] of behind) {
      // Somebody may have begun to work in it meanwhile.
      if (!parts.logAtRest(session.id)) {
        partedTitles.push(session.title);
        continue;
      }
      const memory = await place(session, folders.of(session), true);
      parts.logWasExchanged(session.id);
      const news = isNewer(record, { ...session }) ? changeableFields(record, session.permissionMode) : {};
      completed.set(session.id, (now) => ({ ...withoutRuntime(now), ...news, ...sinceNow(now), ...memory }));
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
    const sessions = list.sessions.map((session) => completed.get(session.id)?.(session) ?? session);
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
  return { ids: listPlaced(), partedTitles };
}
