/** Sends what waits for the end of a turn when no page is open that would do it: the person may have left only their plans. */
import { randomUUID } from "node:crypto";
import { errorCode } from "@riziro/storage/files";
import type { PageMessages } from "@riziro/desktop";
import { diskReason, messageOf } from "@riziro/shared";
import type { AgentSendRequest, DraftKind, DroppedFile, SavedFile } from "@riziro/shared/messages";
import {
  afterTurn,
  createTurnEnds,
  heldFileAt,
  isHeld,
  mentionsOf,
  textWithFiles,
  type AgentMessage,
  type WaitingMessages,
} from "@riziro/shared/waiting-messages";
import type { StoredAgentSession } from "../../workplace/sessions";

interface WaitingMessagesPorts {
  drafts: {
    read(kind: DraftKind, key: string): Promise<unknown>;
    /** False when `before` is no longer there. */
    exchange(kind: DraftKind, key: string, before: unknown, after: unknown): Promise<boolean>;
  };
  heldFiles: {
    read(sessionId: string, id: string): Promise<Buffer | undefined>;
    forget(sessionId: string, id: string): Promise<void>;
  };
  windows: Pick<PageMessages, "sendToAll">;
  hasOwnPage(): boolean;
  getSession(id: string): StoredAgentSession | undefined;
  saveFiles(sessionId: string, files: DroppedFile[]): Promise<SavedFile[]>;
  attachFile(sessionId: string, path: string): Promise<unknown>;
  send(request: AgentSendRequest): Promise<void>;
  tellPerson(session: StoredAgentSession, reason: string): void;
}

const KIND = "waiting-messages";

/** Answers what hears all that runs tell. */
export function createWaitingMessages(ports: WaitingMessagesPorts): ReturnType<typeof createTurnEnds> {
  const { drafts, heldFiles, windows } = ports;

  /** Answers the message that the edit has taken out. Pages change it in the same way, and only one of all succeeds. */
  async function change(
    sessionId: string,
    edit: (waiting: WaitingMessages) => Partial<WaitingMessages> | undefined,
  ): Promise<AgentMessage | undefined> {
    for (;;) {
      const before = (await drafts.read(KIND, sessionId)) as WaitingMessages | null;
      const waiting = before ?? { messages: [] };
      const edited = edit(waiting);
      if (!edited) return undefined;
      const after = { ...waiting, ...edited, changeId: randomUUID() };
      if (!(await drafts.exchange(KIND, sessionId, before, after))) continue;
      windows.sendToAll("drafts:changed", KIND, [[sessionId, after]]);
      return waiting.messages.find((message) => !after.messages.includes(message));
    }
  }

  /** A file that was pasted or small is put into the session's folder, and a large one stays where it lies. */
  async function placeFile(sessionId: string, { filename, localPath }: AgentMessage["attachments"][number]) {
    if (!isHeld(localPath)) {
      await ports.attachFile(sessionId, localPath);
      return { filename, path: localPath };
    }
    const bytes = await heldFiles.read(sessionId, heldFileAt(localPath).id);
    if (!bytes) throw new Error(`附件「${filename}」已丢失，请移除后重新添加`);
    const [saved] = await ports.saveFiles(sessionId, [{ filename, data: bytes.toString("base64") }]);
    return { filename: saved!.filename, path: saved!.targetPath };
  }

  async function send(session: StoredAgentSession, message: AgentMessage): Promise<void> {
    const { id: sessionId, channelId, modelId, workspaceId, agentRuntime } = session;
    const files = [];
    for (const attachment of message.attachments) files.push(await placeFile(sessionId, attachment));
    await ports.send({
      sessionId,
      userMessage: textWithFiles(message.text, files),
      rawUserMessage: message.shownText,
      channelId: channelId ?? "",
      modelId: modelId ?? undefined,
      workspaceId: workspaceId ?? undefined,
      agentRuntime,
      startedAt: Date.now(),
      uuid: message.id,
      additionalDirectories: message.additionalDirectories,
      ...mentionsOf(message),
    });
    for (const { localPath } of message.attachments) {
      if (isHeld(localPath)) await heldFiles.forget(sessionId, heldFileAt(localPath).id);
    }
  }

  async function sendNext(sessionId: string, endedTurn: string): Promise<void> {
    const session = ports.getSession(sessionId);
    if (ports.hasOwnPage() || !session) return;
    const message = await change(sessionId, (waiting) => afterTurn(waiting, endedTurn));
    if (!message) return;
    try {
      await send(session, message);
    } catch (error) {
      await change(sessionId, ({ messages }) => ({ messages: [message, ...messages] }));
      // Somebody else was quicker, such as the next round of a goal. When that ends the message has its turn.
      if (errorCode(error) !== "AGENT_SESSION_BUSY") ports.tellPerson(session, messageOf(error));
    }
  }

  return createTurnEnds(new Set(), (sessionId, endedTurn) => {
    sendNext(sessionId, endedTurn).catch((error: unknown) =>
      console.error(`[消息队列] 排队的消息没有发出: ${sessionId}`, diskReason(error)),
    );
  });
}
