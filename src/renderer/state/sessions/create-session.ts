import { DEFAULT_CONVERSATION_TITLE, type ConversationMeta } from "@riziro/shared/conversations";
import type { AgentSessionRecord } from "@riziro/shared/sessions";
import { desktopAPI } from "../../lib/desktop-api";
import { failureText } from "../../lib/failure-text";
import type { NotedPlace } from "../../lib/hands";
import { toast } from "../../lib/toast";
import { agentDefaultsAtom } from "../agents/agent-defaults";
import { agentStateOf } from "../agents/session-state";
import { agentDraftsAtom, agentSessionsAtom, showAgentSession } from "../agents/session-list";
import { agentWorkspacesAtom, currentWorkspaceIdAtom } from "../agents/workspaces";
import { isOnRemoteCoreAtom } from "../core-target/choose-folder";
import { markCore, type Store } from "../core-target/core-target-atoms";
import { appSettingsAtom, updateAppSettingsAtom } from "../settings/app-settings";
import type { SessionType } from "../tabs/tab-record";
import { isBegunHere, noteBegunHere } from "./begun-here";
import { openSession } from "./open-session";
import { chatDraftsAtom, conversationsAtom } from "./session-atoms";

// The functions here create a session and open it, for who is still at `place`. The answer is its id, or nothing when it
// did not come to that.

/** What is not given is the current workspace and the person's usual model. */
interface NewSession {
  workspaceId?: string | null | undefined;
  channelId?: string | null | undefined;
  modelId?: string | null | undefined;
  /** An empty session that is no place for this: the person has put something of their own there. */
  isTaken?: ((sessionId: string) => boolean) | undefined;
}

/** A place to write in: the workspace's one draft, or a conversation. Only one in which nobody has written yet is used again. */
export function createSession(
  store: Store,
  type: SessionType,
  place: NotedPlace,
  options: NewSession = {},
): Promise<string | undefined> {
  return type === "chat" ? createChat(store, place, options.isTaken) : createAgentSession(store, place, options, true);
}

export async function createAgentSession(
  store: Store,
  place: NotedPlace,
  options: NewSession = {},
  isDraft = false,
): Promise<string | undefined> {
  const isCurrent = markCore(store);
  try {
    const session = await askForAgentSession(store, options, isDraft);
    if (!isCurrent()) return undefined;
    showAgentSession(store, session);
    const { id, title } = session;
    const route = await openSession(store, { type: "agent", sessionId: id, title }, place, !isDraft);
    // Another window writes in the draft.
    if (route === "other" && isDraft) return await createAgentSession(store, place, options);
    return route === "local" ? id : undefined;
  } catch (error) {
    console.error("[创建会话] 创建 Agent 会话失败:", error);
    toast.error(failureText(error, "创建 Agent 会话失败，请重试"));
    return undefined;
  }
}

/** Only creates it, for who has more to do before it is shown. */
export async function askForAgentSession(
  store: Store,
  options: NewSession = {},
  isDraft = false,
): Promise<AgentSessionRecord> {
  const usual = store.get(agentDefaultsAtom);
  // The host gives a new session the runtime of the settings, for which there may be no channel. A Core has its own.
  if (usual && !store.get(isOnRemoteCoreAtom) && usual.runtime !== store.get(appSettingsAtom).agentRuntime) {
    await store.set(updateAppSettingsAtom, { agentRuntime: usual.runtime });
  }
  if (store.get(agentWorkspacesAtom).length === 0)
    store.set(agentWorkspacesAtom, await desktopAPI.listAgentWorkspaces());
  const workspaceId = options.workspaceId ?? store.get(currentWorkspaceIdAtom) ?? undefined;
  const channelId = options.channelId ?? usual?.channelId;
  const modelId = options.modelId ?? usual?.modelId;
  const create = () => desktopAPI.createAgentSession(undefined, channelId, workspaceId, modelId);
  if (!isDraft || !workspaceId) return create();
  const waiting = await desktopAPI.readDrafts("waiting-messages").catch((error: unknown) => {
    console.error("[创建会话] 读取排队的消息失败:", error);
    return [];
  });
  const drafts = store.get(agentDraftsAtom);
  // What was sent has left the draft, and may still be on its way.
  const isWritten = (id: string) =>
    drafts.has(id) ||
    store.get(agentStateOf(id).isBusy) ||
    waiting.some(([key]) => key === id) ||
    options.isTaken?.(id) === true;
  const written = store
    .get(agentSessionsAtom)
    .find(({ id, draft, workspaceId: place }) => draft && place === workspaceId && isWritten(id));
  const ensure = () => desktopAPI.ensureProjectDraftAgentSession(workspaceId, channelId, modelId, written?.id);
  return store.get(isOnRemoteCoreAtom) ? ownDraft(workspaceId, { ensure, create, isWritten }) : ensure();
}

interface OwnDraft extends Record<"ensure" | "create", () => Promise<AgentSessionRecord>> {
  isWritten(id: string): boolean;
}

/** A Core has one draft for each workspace. Where a colleague is about to write in it, there is another one for us. */
async function ownDraft(workspaceId: string, { ensure, create, isWritten }: OwnDraft): Promise<AgentSessionRecord> {
  const known = await desktopAPI.listAgentSessions();
  const isEmpty = ({ id, draft, createdAt, updatedAt }: AgentSessionRecord) =>
    !isWritten(id) && (draft || createdAt === updatedAt);
  const own = known.find((each) => each.workspaceId === workspaceId && isEmpty(each) && isBegunHere(each.id));
  if (own) return own;
  const hasDraft = known.some((each) => each.draft && each.workspaceId === workspaceId);
  const session = await (hasDraft ? create() : ensure());
  noteBegunHere(session.id);
  return session;
}

/** A conversation in which nothing was said or begun, so that they do not pile up. */
async function findEmptyChat(
  store: Store,
  isTaken: NonNullable<NewSession["isTaken"]>,
): Promise<ConversationMeta | undefined> {
  const conversations = await desktopAPI.listConversations();
  const mayBeOthers = store.get(isOnRemoteCoreAtom);
  return conversations.find(
    ({ id, title, activeBranch, activePath, pinned, archived, isWelcome }) =>
      title === DEFAULT_CONVERSATION_TITLE &&
      (!mayBeOthers || isBegunHere(id)) &&
      !isTaken(id) &&
      !(activeBranch || activePath?.length || pinned || archived || isWelcome || store.get(chatDraftsAtom).has(id)),
  );
}

async function createChat(
  store: Store,
  place: NotedPlace,
  isTaken: NewSession["isTaken"] = () => false,
  mayUseEmpty = true,
): Promise<string | undefined> {
  const isCurrent = markCore(store);
  try {
    const conversation =
      (mayUseEmpty && (await findEmptyChat(store, isTaken))) || (await desktopAPI.createConversation());
    if (!isCurrent()) return undefined;
    const { id, title } = conversation;
    if (store.get(isOnRemoteCoreAtom)) noteBegunHere(id);
    store.set(conversationsAtom, (list) => [conversation, ...list.filter((each) => each.id !== id)]);
    const route = await openSession(store, { type: "chat", sessionId: id, title }, place, !mayUseEmpty);
    // Another window is about to write in it.
    if (route === "other" && mayUseEmpty) return await createChat(store, place, isTaken, false);
    return route === "local" ? id : undefined;
  } catch (error) {
    console.error("[创建会话] 创建 Chat 对话失败:", error);
    toast.error(failureText(error, "创建 Chat 对话失败，请重试"));
    return undefined;
  }
}
