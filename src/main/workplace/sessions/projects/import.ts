/** The sessions that a project holds join the list, and those that were left behind by its removal find it again. */
import { readdirSync } from "node:fs";
import { join } from "node:path";
import { setImmediate } from "node:timers/promises";
import { isDeepStrictEqual } from "node:util";
import type { SessionIndexStore } from "@riziro/storage/sessions";
import type { AgentWorkspace } from "@riziro/shared/messages";
import { traitsOf } from "@riziro/shared/sessions";
import type { Announcements } from "../announcements";
import type { StoredAgentSession } from "../interface";
import { isFolder, PROJECT_RUNTIME_FOLDER, projectSessionPath } from "../log-files";
import type { SessionsPorts } from "../ports";
import { withoutRuntime } from "../record-rules";
import type { Workspaces } from "../workspaces";
import { isNewer, isSessionId, leftSessions, readHeldSessions, timeOf, type HeldSession } from "./held-sessions";
import type { RemovedProjects } from "./removed-projects";

interface ImportParts extends Pick<SessionsPorts, "presets"> {
  index: SessionIndexStore;
  workspaces: Workspaces;
  announce: Announcements;
  removed: Pick<RemovedProjects, "isNewerElsewhere">;
  isBeingDeleted(id: string): boolean;
  isRunning(id: string): boolean;
}

/** Answers warnings for the person. */
export async function importProjectSessions(project: AgentWorkspace, parts: ImportParts): Promise<string[]> {
  const { index, workspaces, presets } = parts;
  // The caller has made sure that the project is there, and so has a path.
  const root = project.rootPath!;
  const { changeableFields, originOf, presetOf } = await import("./imported-fields");
  // Taken before the slow scan, to tell a session deleted during it from one never seen.
  const before = new Set(index.read().sessions.map(({ id }) => id));
  // The pause after each folder lets other work run, so the list and the project may both change
  // meanwhile.
  const held = await readHeldSessions(root, () => setImmediate());
  // Removed or relocated during the scan: what was read belongs to a folder that is no longer this
  // project's.
  if (workspaces.get(project.id)?.rootPath !== root) return [];

  // Read anew after the scan. Nothing is awaited from here to the write, so no other change can
  // slip in between and be overwritten.
  const list = index.read();
  // Some disks cannot tell two spellings apart.
  const known = new Map(list.sessions.map((session) => [session.id.toLowerCase(), session]));
  // Answers another workspace that holds the id, and undefined when the session is free to take:
  // unknown, already this project's, or left by a workspace that is gone. One without a workspace
  // counts as the default's.
  const ownerOf = (id: string) => {
    const session = known.get(id.toLowerCase());
    const owner = session && (session.workspaceId ? workspaces.get(session.workspaceId) : workspaces.ensureDefault());
    return owner?.id === project.id ? undefined : owner;
  };
  const heldIds = new Set(held.map(({ id }) => id));

  /** Where the transcript has not travelled, an id alone could name anybody's: the model is told the history anew. */
  function runtimeStateOf(session: HeldSession): Partial<StoredAgentSession> {
    // The runtime's id is taken over only if no other session here uses it and its transcript lies
    // in the session's folder. For the id "a1", "x_a1.jsonl" fits and "xa1.jsonl" does not.
    const { id, sdkSessionId, agentRuntime } = session;
    if (!traitsOf(agentRuntime).keepsMemoryWithSession || !isSessionId(sdkSessionId)) return {};
    if (list.sessions.some((other) => other.sdkSessionId === sdkSessionId && other.id !== id)) return {};
    const folder = projectSessionPath(root, id, PROJECT_RUNTIME_FOLDER);
    const files = isFolder(folder) ? readdirSync(folder, { withFileTypes: true }) : [];
    const file = files.find((entry) => entry.isFile() && entry.name.endsWith(`_${sdkSessionId}.jsonl`));
    return file ? { sdkSessionId, piSessionFile: join(folder, file.name) } : {};
  }

  // The order matters, as later fields win: the title and times at the top are only defaults,
  // while the last three lines cannot be overridden by anything the project says.
  function newcomer(session: HeldSession): StoredAgentSession {
    const preset = presetOf(session, presets(), project.slug);
    return {
      id: session.id,
      title: "",
      createdAt: Date.now(),
      updatedAt: 0,
      revision: timeOf(session.revision),
      ...preset,
      ...originOf(session, (id) => heldIds.has(id) && !ownerOf(id)),
      ...changeableFields(session, preset?.permissionMode),
      ...runtimeStateOf(session),
      agentRuntimeLocked: true,
      workspaceId: project.id,
      storageLayout: "project",
    };
  }

  /** The session's layout stays: that says where its log is. */
  function merged(own: StoredAgentSession, session: HeldSession): StoredAgentSession {
    const { presetReference } = own;
    const isOwnPreset = presetReference?.presetScope === "workspace";
    const adopted = {
      ...own,
      workspaceId: project.id,
      ...(isOwnPreset && { presetReference: { ...presetReference, workspaceSlug: project.slug } }),
    };
    // An older record, or one for a session that is running here, changes nothing but where the
    // session belongs.
    if (isBehind(session, own) || parts.isRunning(own.id)) return adopted;
    // The session went on elsewhere, with turns that the runtime here has not seen.
    const hasGoneOn = timeOf(session.updatedAt) > own.updatedAt && own.storageLayout === "project";
    // With own time 100 and held time 150, the runtime's state is dropped and looked up again in
    // the project. With equal times and revision 4 against 3, only the changeable fields are taken
    // and the runtime goes on.
    const base = hasGoneOn ? { ...withoutRuntime(adopted), ...runtimeStateOf(session) } : adopted;
    return { ...base, ...changeableFields(session, own.permissionMode) };
  }

  const changed = new Map<string, StoredAgentSession>();
  const conflicts: AgentWorkspace[] = [];
  let olderCopies = 0;
  for (const session of held) {
    const { id } = session;
    const own = known.get(id.toLowerCase());
    const owner = ownerOf(id);
    if (owner) {
      conflicts.push(owner);
      console.warn(
        `[Agent 会话] 会话 ID 冲突，拒绝从项目自动导入: ${id} 已属于工作区 ${owner.id}，来源项目 ${project.id} (${root})`,
      );
    }
    // The original folder has gone further, so this copy must not touch the record; it is only
    // counted for the warning.
    if (own && parts.removed.isNewerElsewhere(own, root)) {
      olderCopies++;
      continue;
    }
    // Listed before the scan and missing now means deleted meanwhile; importing it would bring it
    // back.
    const isDeleted = parts.isBeingDeleted(id) || (!own && before.has(id));
    // Ids that differ only in case are refused, since their folders could be the same one on some
    // disks. A draft is no newcomer either, but one that is listed here is still merged.
    if (owner || isDeleted || (own ? own.id !== id : session.draft === true)) continue;
    try {
      const record = own ? merged(own, session) : newcomer(session);
      // Storing it also brings a copy up to date that a crash has left behind.
      if (!isDeepStrictEqual(record, own) || isBehind(session, record)) changed.set(id, record);
      // Later rounds see this one too: after "ab" has joined, a folder "AB" finds it and is
      // skipped.
      known.set(id.toLowerCase(), record);
    } catch (error) {
      console.warn(`[Agent 会话] 已拒绝导入项目会话 ${JSON.stringify(id)} (${root}):`, (error as Error).message);
    }
  }
  // A draft never travels, so that none is there says nothing.
  const own = list.sessions.filter(
    (one) => one.workspaceId === project.id && one.storageLayout === "project" && !one.draft,
  );
  // A session that is running or being deleted stays listed, whatever the folder says.
  const left = leftSessions(root, own).filter(({ id }) => !parts.isRunning(id) && !parts.isBeingDeleted(id));
  if (changed.size + left.length > 0) {
    const sessions = new Map([...list.sessions.map((session) => [session.id, session] as const), ...changed]);
    for (const { id } of left) sessions.delete(id);
    // One write for newcomers, merged and departed alike, and the pages hear of it only
    // afterwards. With nothing changed, neither happens.
    index.write({ ...list, sessions: [...sessions.values()] });
    for (const { id } of left) parts.announce.gone(id);
    parts.announce.manyChanged();
  }
  const news = `这个文件夹里有 ${olderCopies} 个会话比原来那份项目里的旧，没有采用。要用新的，请打开原来的文件夹。`;
  // Conflicts are grouped by the owner's name: three sessions of one project give one warning with
  // the count 3.
  return [
    ...(olderCopies > 0 ? [news] : []),
    ...[...Map.groupBy(conflicts, ({ name }) => name)].map(
      ([name, { length }]) =>
        `这个文件夹里有 ${length} 个会话已属于项目「${name}」，没有导入。如果这就是它搬家后的位置，请移除刚打开的这个项目，再重新定位原来的那个。`,
    ),
  ];
}

/** A record that was made up from the log alone knows less than any other, whatever its time. */
const isBehind = (held: HeldSession, own: StoredAgentSession) => held.isRebuilt === true || isNewer({ ...own }, held);
