/** The only writer of the list of sessions. Each change is stored before any window hears of it. */
import { randomUUID } from "node:crypto";
import type { SessionIndexStore } from "@riziro/storage/sessions";
import { checkedTitle } from "@riziro/shared/conversations";
import { stricterPermissionMode, type PermissionMode } from "@riziro/shared/permissions";
import { canSwitchAgentRuntime, DEFAULT_AGENT_SESSION_TITLE, normalizeAgentRuntime } from "@riziro/shared/sessions";
import type { Announcements } from "./announcements";
import type { NewSession, SessionPatch, StoredAgentSession, UpdateOptions } from "./interface";
import type { Folders } from "./folders";
import { takesSessions } from "./log-files";
import type { SessionsPorts } from "./ports";
import { patchedRecord, permissionCapOf } from "./record-rules";
import type { Workspaces } from "./workspaces";

export type Records = ReturnType<typeof createRecords>;

interface RecordParts {
  index: SessionIndexStore;
  workspaces: Workspaces;
  folders: Folders;
  announce: Announcements;
  isBeingDeleted(id: string): boolean;
  isRunning(id: string): boolean;
  holdsUserMessage(id: string): boolean;
}

export function createRecords(ports: SessionsPorts, parts: RecordParts) {
  const { presets } = ports;
  const { index, workspaces, folders, announce, isBeingDeleted } = parts;

  /** The sessions of a project that was removed wait, unseen, until its folder is opened again. */
  function isInSight({ id, workspaceId, storageLayout }: StoredAgentSession): boolean {
    if (isBeingDeleted(id)) return false;
    try {
      return storageLayout !== "project" || !workspaceId || workspaces.get(workspaceId) !== undefined;
    } catch {
      return true; // that the workspaces cannot be read is told where they are asked for
    }
  }

  function get(id: string): StoredAgentSession | undefined {
    const session = index.get(id);
    return session && isInSight(session) ? session : undefined;
  }
  const list = (includeArchived = false) => index.list(includeArchived).filter(isInSight);

  function known(id: string): StoredAgentSession {
    const session = get(id);
    if (!session) throw missingSession(id);
    return session;
  }

  function put(session: StoredAgentSession, options?: Pick<UpdateOptions, "isSoon">): StoredAgentSession {
    index.put(session, options);
    if (!isBeingDeleted(session.id)) announce.session(session);
    return session;
  }

  function create(input: NewSession = {}): StoredAgentSession {
    index.assertWritable();
    index.read(); // a list that cannot be read refuses before any folder is made
    const { title, workspaceId, channelId, modelId, agentRuntime, presetId, draft, beginsAsUsual, fields } = input;
    const workspace = workspaceId ? workspaces.known(workspaceId) : undefined;
    const preset = presets().bindingForNewSession(workspace?.slug, presetId);
    const now = Date.now();
    const session: StoredAgentSession = {
      id: randomUUID(),
      title: title || DEFAULT_AGENT_SESSION_TITLE,
      ...(channelId && { channelId }),
      ...(modelId && { modelId }),
      ...(workspaceId && { workspaceId }),
      agentRuntime: agentRuntime ?? ports.preferredRuntime(),
      agentRuntimeLocked: false,
      storageLayout: workspace?.rootPath ? layoutIn(workspace.rootPath) : "managed",
      ...preset,
      // A fork or handoff names its channel itself: the work goes on with the same model.
      ...(preset &&
        (beginsAsUsual || !channelId) &&
        presets().modelForNewSession(workspace?.slug, preset.presetReference)),
      ...(draft && { draft }),
      createdAt: now,
      updatedAt: now,
      ...(fields as Partial<StoredAgentSession>),
    };
    if (workspace) folders.prepare(session);
    put(session);
    console.info(`[Agent 会话] 已创建会话: ${session.title} (${session.id})`);
    return session;
  }

  /** A session that waits for its deletion takes changes too: its run is still ending, and it may be kept after all. */
  function update(id: string, patch: SessionPatch, options: UpdateOptions = {}): StoredAgentSession {
    const { inPassing = false, touchUpdatedAt = !inPassing, expectedRevision, isSoon } = options;
    const session = index.get(id);
    if (!session) throw missingSession(id);
    if (expectedRevision != null && expectedRevision !== (session.revision ?? 0)) {
      throw Object.assign(new Error("会话已在别处更新，请重试"), { code: "REVISION_CONFLICT" });
    }
    const { permissionMode, permissionModeSource, agentRuntime } = patch;
    if (permissionModeSource === "user" && permissionMode) {
      const capped = stricterPermissionMode(permissionMode, capOf(id));
      if (capped !== permissionMode) throw new Error("所选权限超过委派父级权限上限");
    }
    if (agentRuntime && agentRuntime !== normalizeAgentRuntime(session.agentRuntime)) {
      const isBound = !canSwitchAgentRuntime(session) || parts.isRunning(id) || parts.holdsUserMessage(id);
      if (isBound) throw new Error("会话已经开始，不能再切换内核；请新建会话");
    }
    const changes = inPassing ? { archived: session.archived, ...patch } : patch;
    return put(patchedRecord(session, changes, touchUpdatedAt ? Date.now() : session.updatedAt), { isSoon });
  }

  /** Nothing was worked on, so it keeps its place among the others. One that comes back from the archive is in use again. */
  const arrange = (id: string, patch: SessionPatch, options?: UpdateOptions): StoredAgentSession =>
    update(id, patch, { touchUpdatedAt: index.get(id)?.archived === true, ...options });
  const rename = (id: string, title: unknown, options?: UpdateOptions): StoredAgentSession =>
    arrange(id, { title: checkedTitle(title), titleAutoGeneratedAt: undefined, titleLockedAt: Date.now() }, options);
  const archive = (id: string, isArchived: boolean, options?: UpdateOptions): StoredAgentSession =>
    update(id, isArchived ? { archived: true, pinned: false } : { archived: false }, options);

  function capOf(id: string): PermissionMode | undefined {
    const session = index.get(id);
    return session && permissionCapOf(session, index.get, (parent) => presets().policyOf(parent).permissionMode);
  }

  /** The one session of a workspace in which nothing was sent yet. */
  function ensureDraft(
    workspaceId: string,
    choice: Pick<NewSession, "channelId" | "modelId">,
    writtenId?: string,
  ): StoredAgentSession {
    let draft = list().find((session) => session.draft && session.workspaceId === workspaceId);
    if (draft && draft.id === writtenId) {
      update(draft.id, { draft: false });
      draft = undefined;
    }
    if (!draft) return create({ ...choice, workspaceId, draft: true, beginsAsUsual: true });
    try {
      const presetReference = draft.presetReference?.presetId ? undefined : presets().referenceOf(draft);
      if (presetReference) draft = update(draft.id, { presetId: presetReference.presetId, presetReference });
    } catch {
      // The draft must open all the same: there the person can choose another preset, and a send says what is wrong.
    }
    return parts.holdsUserMessage(draft.id) ? update(draft.id, { draft: false }) : draft;
  }

  return { get, known, list, create, update, arrange, rename, archive, capOf, ensureDraft };
}

/** The sessions of a project that cannot be written lie with the application. */
const layoutIn = (rootPath: string) => (takesSessions(rootPath) ? "project" : "managed");

const missingSession = (id: unknown) => new Error(`Agent 会话不存在: ${String(id)}`);
