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
}

/** Answers the ids of those that are new here. */
export async function adoptSessions(
  given: readonly ForeignSession[],
  place: PlaceSession,
  parts: AdoptionParts,
): Promise<string[]> {
  const { index, workspaces, folders, announce, presets } = parts;
  index.assertWritable();
  const { changeableFields, originOf, presetOf } = await import("./projects/imported-fields");
  const known = new Set(index.read().sessions.map(({ id }) => id.toLowerCase()));
  const isHeld = (one: ForeignSession): one is ForeignSession & { record: HeldSession } =>
    isSessionId(one.record["id"]);
  const wanted = given
    .filter(isHeld)
    .filter(({ record: { id } }) => !known.has(id.toLowerCase()) && !parts.isBeingDeleted(id));
  const comeAlong = new Set(wanted.map(({ record }) => record.id));

  if (wanted.length === 0) return [];
  // Logs without any list would look like a lost one.
  index.write(index.read());

  const newcomers: StoredAgentSession[] = [];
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
      ...changeableFields(record, preset?.permissionMode),
      ...(attachedDirectories.length > 0 && { attachedDirectories }),
      ...(attachedFiles.length > 0 && { attachedFiles }),
      agentRuntimeLocked: true,
      workspaceId,
      storageLayout: "managed",
    };
    newcomers.push({ ...session, ...(await place(session, folders.of(session))) });
  }
  // Somebody may have changed the list while files were moved.
  const list = index.read();
  const now = new Set(list.sessions.map(({ id }) => id.toLowerCase()));
  const added = newcomers.filter(({ id }) => !now.has(id.toLowerCase()));
  index.write({ ...list, sessions: [...list.sessions, ...added] });
  announce.manyChanged();
  return added.map(({ id }) => id);
}
