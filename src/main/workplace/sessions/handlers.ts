/*
 * Binds the page's requests about agent sessions to the records, message store, folders, moves and
 * deletion that do the work. Arguments come from the page, so many handlers check or trim them
 * first, and session records go back through `forPage`. Reading handlers that depend on a revision
 * or on a project being at hand check that here. Copying a chat into a session is the longest
 * path: its files are copied, its messages converted, appended and flushed, and only then does the
 * session stop being a draft.
 */
import { randomUUID } from "node:crypto";
import { join } from "node:path";
import { asText } from "@riziro/shared";
import type { PageMessages } from "@riziro/desktop";
import { upgradeLegacyMessage, type SDKMessage } from "@riziro/shared/agent-messages";
import type { MessageStore } from "@riziro/storage/sessions";
import { checkedTitle, type ConversationMessage } from "@riziro/shared/conversations";
import type { DroppedFile, SavedFile } from "@riziro/shared/messages";
import { normalizeAgentSessionRecord as forPage, type AgentSessionRecord } from "@riziro/shared/sessions";
import { textWithFiles } from "@riziro/shared/waiting-messages";
import type { Deletion } from "./deletion";
import { saveFiles } from "./file-drop";
import type { Folders } from "./folders";
import { exportMarkdown } from "./markdown-export";
import type { MessageLog } from "./message-log";
import type { Moves } from "./moves";
import type { SessionsPorts } from "./ports";
import type { Records } from "./records";
import { searchAgentSessionReferences } from "./references";
import { dailyTokenUsage } from "./token-usage";
import type { Workspaces } from "./workspaces";

interface HandlerParts {
  workspaces: Workspaces;
  records: Records;
  store: MessageStore;
  folders: Folders;
  deletion: Deletion;
  moves: Moves;
  log: MessageLog;
  saveSessionFiles(id: string, files: DroppedFile[], into?: string): Promise<SavedFile[]>;
  /** False while a session's project is away. */
  isAtHand(id: string): boolean;
}

/**
 * Some lists hold thousands, and most of what stands in a record says that the session does not have it. Beyond a million
 * characters a list takes many times as long to write, and one of a Core is written three times.
 */
function withoutEmpty(session: AgentSessionRecord): AgentSessionRecord {
  const present: Record<string, unknown> = {};
  for (const [key, value] of Object.entries(session)) {
    // Zero and the empty string are kept: of { title: "", pinned: false, archived: true } only
    // `pinned` is dropped.
    const isAbsent = value === null || value === false || (Array.isArray(value) && value.length === 0);
    // Without a word on it, the runtime counts as locked.
    if (!isAbsent || key === "agentRuntimeLocked") present[key] = value;
  }
  return present as unknown as AgentSessionRecord;
}

export function registerSessionHandlers(messages: PageMessages, ports: SessionsPorts, parts: HandlerParts): void {
  const { workspaces, records, store, folders, deletion, moves, log, saveSessionFiles, isAtHand } = parts;
  const { known, update } = records;

  messages.handle("agent:list-sessions", (_, includeArchived) => {
    try {
      // Only this list is thinned out; handlers that answer with a single session send the record
      // as `forPage` gives it.
      return records.list(includeArchived === true).map((session) => withoutEmpty(forPage(session)));
    } catch (error) {
      // The port hears of the failure, and the page's request still fails with the same error.
      ports.listUnreadable();
      throw error;
    }
  });
  messages.handle("agent:get-session-meta", (_, id) => {
    const session = records.get(id);
    return session ? forPage(session) : null;
  });

  messages.handle("agent:create-session", (_, title, channelId, workspaceId, modelId, presetId) =>
    forPage(
      records.create({
        title: optionalText(title) && checkedTitle(title),
        channelId: optionalText(channelId),
        workspaceId: optionalText(workspaceId),
        modelId: optionalText(modelId),
        presetId: optionalText(presetId),
        beginsAsUsual: true,
      }),
    ),
  );
  messages.handle("agent:ensure-project-draft-session", (_, workspaceId, channelId, modelId, writtenId) => {
    if (!optionalText(workspaceId)) throw new Error(`Agent 工作区不存在: ${workspaceId}`);
    const choice = { channelId: optionalText(channelId), modelId: optionalText(modelId) };
    return forPage(records.ensureDraft(workspaceId, choice, writtenId));
  });
  // Normally answers as soon as the request is in the queue, while the files may still be there;
  // how it ended is announced later under this `requestId`. On a full disk the files are removed
  // before the answer. Null means that there was no such session.
  messages.handle("agent:delete-session", async (_, id) => {
    const session = records.get(id);
    return session ? { requestId: await deletion.request(session) } : null;
  });

  messages.handle("agent:move-session-to-workspace", async (_, input) =>
    forPage(await moves.moveToWorkspace(input?.sessionId, input?.targetWorkspaceId)),
  );
  messages.handle("agent:migrate-chat-to-agent", async (_, conversationId, id) => {
    const { messages, isCleared } = await ports.readConversation(conversationId);
    // Attachments of different messages are copied at the same time, yet `Promise.all` keeps the
    // messages in their order.
    const copied = agentMessagesOf(await Promise.all(messages.map((message) => withItsFiles(known(id).id, message))));
    if (copied.length === 0) {
      console.info(`[Agent 会话] Chat 对话无消息，跳过迁移 (${conversationId})`);
      return { isCleared };
    }
    log.append(known(id).id, copied);
    // The draft mark goes only after the flush. If the flush fails, the request fails too and the
    // session is still a draft.
    await store.flush(id);
    update(id, { draft: undefined });
    console.info(`[Agent 会话] 已迁移 ${copied.length} 条消息到 Agent 会话 (${conversationId} → ${id})`);
    return { isCleared };
  });

  /** The message's files lie with the conversation, where no agent looks, so the session gets copies. */
  async function withItsFiles(id: string, message: ConversationMessage): Promise<ConversationMessage> {
    if (message.role !== "user") return message;
    const files: DroppedFile[] = [];
    for (const { filename, localPath } of message.attachments ?? []) {
      // An attachment that cannot be read costs only itself: `data` is undefined, the file is left
      // out, and the message is copied without it.
      const data = await ports.attachments.read(localPath).catch((error: unknown) => {
        console.warn(`[Agent 会话] 附件没能带到 Agent 会话: ${filename}`, error);
      });
      if (data) files.push({ filename, data });
    }
    const saved = files.length > 0 ? await saveSessionFiles(id, files) : [];
    // Lists what was reported as saved, not what was attached, so the text points to the copies
    // under the names they got there.
    const listed = saved.map(({ filename, targetPath: path }) => ({ filename, path }));
    return { ...message, content: textWithFiles(message.content, listed) };
  }

  messages.handle("agent:update-title", (_, id, title) => forPage(records.rename(id, title)));
  messages.handle("agent:update-session-model", (_, id, channelId, modelId) =>
    forPage(records.arrange(id, { channelId: optionalText(channelId), modelId: optionalText(modelId) })),
  );
  messages.handle("agent:toggle-pin", (_, id) => forPage(records.arrange(id, { pinned: !known(id).pinned })));
  messages.handle("agent:toggle-archive", (_, id) => forPage(records.archive(id, !known(id).archived)));
  messages.handle("agent:set-completion-state", (_, id) => forPage(markUnread(id, true)));
  messages.handle("agent:confirm-working-done", (_, id) => forPage(markUnread(id, false)));

  function markUnread(id: string, completedButUnconfirmed: boolean) {
    const session = known(id);
    // A record without the mark counts as unmarked, so confirming such a session writes nothing.
    const isSo = Boolean(session.completedButUnconfirmed) === completedButUnconfirmed;
    return isSo ? session : update(id, { completedButUnconfirmed }, { inPassing: true });
  }

  messages.handle("agent:get-sdk-messages", async (_, id, request) => {
    // Taken before the page is read. If the log changes meanwhile, the page carries the older
    // revision, and asking for a payload with it ends in a conflict instead of mixing two states.
    const revision = store.revisionOf(known(id).id);
    return { ...(await store.readPage(id, request ?? {})), revision };
  });
  messages.handle("agent:resolve-message-payload", async (_, id, { messageUuid, expectedRevision }) => {
    const revision = store.revisionOf(known(id).id);
    const message = revision === expectedRevision ? await store.findMessage(id, messageUuid) : undefined;
    // Checked again because the log may have changed while `findMessage` was awaited. A message
    // that is not found gives the same error as a changed revision.
    if (!message || store.revisionOf(id) !== revision) throw new Error("PAYLOAD_REVISION_CONFLICT");
    return { revision, message, issues: [] };
  });
  messages.handle("agent:export-markdown", ({ window }, sessionId) => {
    const session = known(sessionId);
    // Hands over a function, so the transcript is read only if the export calls for it.
    return exportMarkdown(session, () => store.readWhole(session.id), ports.dialogs, window);
  });
  messages.handle("agent:get-navigation-index", (_, id) => store.outline(known(id).id));
  messages.handle("agent:search-messages", (_, query) => {
    // Archived sessions are searched as well; drafts and sessions whose project is away are not.
    const used = records.list(true).filter(({ id, draft }) => !draft && isAtHand(id));
    return store.search(asText(query), used);
  });
  // A missing or blank query becomes "", while one that is neither text nor absent is refused.
  messages.handle("agent:search-session-references", (_, input) =>
    searchAgentSessionReferences(
      { ...input, query: optionalText(input?.query) ?? "" },
      records.list().filter(({ id }) => isAtHand(id)),
      store.searchEach,
    ),
  );
  messages.handle("storage:session-resolve-blobs", (_, message) => store.withWholeTexts(message));

  messages.handle("agent:get-workspace-heatmap-daily", (_, workspaceId) => {
    const { runtimeDir } = folders.storageOf(workspaces.known(workspaceId));
    const ids = records.list(true).flatMap((session) => (session.workspaceId === workspaceId ? session.id : []));
    const atHand = ids.filter(isAtHand);
    return dailyTokenUsage(join(runtimeDir, "token-usage.json"), async (days) => {
      const counted = await store.dailyTokens(atHand, days);
      // Sessions whose project is away cannot be counted. With five sessions and two of them away,
      // the count covers three, and `isWhole` is false even if the store counted those three
      // completely.
      return { ...counted, isWhole: counted.isWhole && atHand.length === ids.length };
    });
  });

  // Undefined for an unknown session and for one of another workspace alike; both path handlers
  // turn that into null.
  function foldersIn(workspaceId: string, sessionId: string) {
    const session = records.get(sessionId);
    return session && session.workspaceId === workspaceId ? folders.of(session) : undefined;
  }

  // Where the agent works, which may not be the session's own folder: in a project it is the
  // project's root, and for a child outside a project its parent's folder. The storage path below
  // is the session's own.
  messages.handle("agent:get-session-path", (_, workspaceId, id) => foldersIn(workspaceId, id)?.cwd ?? null);
  messages.handle(
    "agent:get-session-storage-path",
    (_, workspaceId, id) => foldersIn(workspaceId, id)?.storageDir ?? null,
  );
  messages.handle("agent:save-files-to-session", async (_, input) => {
    const session = known(input?.sessionId);
    const { workspaceSlug } = input;
    // Compared with the workspace that the folders resolve to, so a session that names none is
    // measured against the default one. Without a slug the check is skipped.
    if (workspaceSlug && workspaceSlug !== folders.of(session).workspace.slug) {
      throw new Error(`会话不属于工作区: ${workspaceSlug}`);
    }
    return saveSessionFiles(session.id, input.files, input.into);
  });
  messages.handle("agent:save-files-to-workspace", (_, input) => {
    const workspace = workspaces.findBySlug(input?.workspaceSlug);
    if (!workspace) throw new Error(`Agent 工作区不存在: ${input?.workspaceSlug}`);
    // No reserved names are passed here, so a file keeps its cleaned name unless that is taken.
    return saveFiles(folders.prepareSharedFiles(workspaces.known(workspace.id)), input);
  });
}

/**
 * Absent and blank both become undefined, and " a " becomes "a". Any other type, such as 0 or an
 * object, throws instead of being taken for absent.
 */
function optionalText(value: unknown): string | undefined {
  if (value != null && typeof value !== "string") throw new Error("请求的参数无效");
  return value?.trim() || undefined;
}

/** A conversation goes on as an agent session: its words are copied, and the conversation stays as it is. */
function agentMessagesOf(conversation: readonly ConversationMessage[]): SDKMessage[] {
  return conversation
    .filter(({ role, content }) => role !== "system" && content.trim() !== "")
    .map(({ role, content, createdAt, model }) => {
      const uuid = randomUUID();
      // `uuid` stands last, so the fresh one wins over any that the upgrade sets. Copying the same
      // conversation twice gives its messages different ids.
      return { ...upgradeLegacyMessage({ role, content, createdAt, ...(model && { model }) }), uuid };
    });
}
