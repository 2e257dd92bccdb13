/** Sessions that come from another computer join the list, all at once, when the files of each are in their place. */
import { statSync } from "node:fs";
import { compareLogs, fileStamp } from "@riziro/storage/files";
import type { SessionIndexStore } from "@riziro/storage/sessions";
import type { Announcements } from "./announcements";
import type { Folders } from "./folders";
import type { AdoptedSessions, ForeignSession, PlaceSession, StoredAgentSession } from "./interface";
import type { WithSessionLock } from "../session-locks";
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
  /** Its project was removed, and the folder is gone. */
  isLost(session: StoredAgentSession): boolean;
  /** Where its messages lie or should lie, as long as its project is there. */
  logOf(id: string): string | undefined;
  isBusy(id: string): boolean;
  logWasExchanged(id: string): void;
  withSessionLock: WithSessionLock;
}

const LOCK = { running: "会话正在运行", meanwhile: "正在导入这个会话的新内容，请稍候再试" };

interface Behind {
  session: StoredAgentSession;
  record: HeldSession;
  known: "lost" | "part";
  /** Of its log here, when it was compared. */
  stamp: string | undefined;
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
  // Nothing waits for it where it was, so it goes on where the package goes.
  for (const { record, workspaceId, isOwn } of held) {
    const session = known.get(record.id.toLowerCase());
    if (!isOwn || !session || !parts.isLost(session)) continue;
    const preset = presetOf(record, presets(), workspaces.known(workspaceId).slug);
    index.put({ ...withoutRuntime(session), ...preset, workspaceId, storageLayout: "managed" });
    known.set(record.id.toLowerCase(), index.get(session.id)!);
  }
  const wanted = held.filter(({ record: { id } }) => !known.has(id.toLowerCase()));
  const comeAlong = new Set(wanted.map(({ record }) => record.id));
  const behind: Behind[] = [];
  const complete: StoredAgentSession[] = [];
  const [partedTitles, heldTitles, awayTitles]: [string[], string[], string[]] = [[], [], []];
  for (const { record, log, isOwn } of held) {
    const session = known.get(record.id.toLowerCase());
    const own = session && parts.logOf(session.id);
    if (session && !own) awayTitles.push(session.title);
    if (!own) continue;
    const stamp = fileStamp(own);
    const relation = statSync(log).size === 0 ? "complete" : await compareLogs(own, log);
    // What a rewind has taken back here is not what went on elsewhere.
    const wentOn = () => isNewer(record, { ...session }) || statSync(log).mtimeMs > statSync(own).mtimeMs;
    if (relation === "lost") behind.push({ session, record, known: "lost", stamp });
    else if (relation === "behind" && isOwn && wentOn()) behind.push({ session, record, known: "part", stamp });
    else if (relation !== "complete") partedTitles.push(session.title);
    else if (isOwn) complete.push(session);
  }

  /** Undefined when somebody works in it. */
  async function whileFree<Result>(id: string, work: () => Promise<Result>): Promise<Result | undefined> {
    let isHeld = false;
    const holding = () => {
      isHeld = true;
      return work();
    };
    return parts.withSessionLock(id, LOCK, holding).catch((error: unknown) => {
      if (isHeld) throw error;
      return undefined;
    });
  }

  // A file can be changed without another word.
  for (const session of complete) {
    const placed = await whileFree(session.id, () => place(session, folders.of(session), "all"));
    if (!placed) heldTitles.push(session.title);
  }
  if (wanted.length + behind.length === 0) return { ids: [], partedTitles, heldTitles, awayTitles };
  // Logs without any list would look like a lost one.
  index.write(index.read());

  // The time in the archive begins anew, or what has just come would be cleaned away.
  const sinceNow = ({ archived }: Pick<StoredAgentSession, "archived">) => archived && { archivedAt: Date.now() };
  const completed: string[] = [];
  const newcomers: StoredAgentSession[] = [];

  /** False when somebody works in it, or has since it was compared. */
  async function catchUp({ session, record, known, stamp }: Behind): Promise<boolean> {
    const { id } = session;
    async function placeNews(): Promise<boolean> {
      const own = parts.logOf(id);
      const now = index.get(id);
      if (!own || !now || parts.isBusy(id) || fileStamp(own) !== stamp) return false;
      const memory = await place(session, folders.of(session), known);
      parts.logWasExchanged(id);
      const news = isNewer(record, { ...session }) ? changeableFields(record, session.permissionMode) : {};
      index.put({ ...withoutRuntime(index.get(id) ?? now), ...news, ...sinceNow(now), ...memory });
      return true;
    }
    return (await whileFree(id, placeNews)) ?? false;
  }

  async function placeAll(): Promise<void> {
    for (const one of behind) {
      if (await catchUp(one)) completed.push(one.session.id);
      else partedTitles.push(one.session.title);
    }
    const arriving = wanted.map(({ record, workspaceId, attachedFiles }): StoredAgentSession => {
      const preset = presetOf(record, presets(), workspaces.known(workspaceId).slug);
      return {
        id: record.id,
        title: "",
        createdAt: Date.now(),
        updatedAt: 0,
        revision: timeOf(record["revision"]),
        ...preset,
        ...originOf(record, (id) => comeAlong.has(id) || known.has(id.toLowerCase())),
        ...ownHistoryOf(record),
        ...changeableFields(record, preset?.permissionMode),
        ...(attachedFiles.length > 0 && { attachedFiles }),
        agentRuntimeLocked: true,
        workspaceId,
        storageLayout: "managed",
      };
    });
    // A session works in its parent's folder, and may have that of another one attached, whoever comes first.
    const foldersOf = (session: StoredAgentSession) => folders.of(session, arriving);
    for (const [index, session] of arriving.entries()) {
      const { attachedDirectories: chosen, attachedSessions } = wanted[index]!;
      const others = arriving.filter(({ id }) => attachedSessions.includes(id));
      const attachedDirectories = [...chosen, ...others.map((one) => foldersOf(one).cwd)];
      const memory = await place(session, foldersOf(session), "nothing");
      newcomers.push({
        ...session,
        ...(attachedDirectories.length > 0 && { attachedDirectories }),
        ...sinceNow(session),
        ...memory,
      });
    }
  }

  /** Somebody may have changed the list while files were moved. */
  function listPlaced(): string[] {
    const list = index.read();
    const now = new Set(list.sessions.map(({ id }) => id.toLowerCase()));
    const added = newcomers.filter(({ id }) => !now.has(id.toLowerCase()));
    index.write({ ...list, sessions: [...list.sessions, ...added] });
    announce.manyChanged();
    return [...completed, ...added.map(({ id }) => id)];
  }

  try {
    await placeAll();
  } catch (error) {
    // Sessions that are in their place already count: the next import would lay them aside as nobody's.
    listPlaced();
    throw error;
  }
  return { ids: listPlaced(), partedTitles, heldTitles, awayTitles };
}
