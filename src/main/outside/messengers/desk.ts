/**
 * Whoever has the sessions of a chat: this desktop, a Core on this machine that works with the same data, or one on another
 * machine whose work the chat shows. Commands and messages go there and nowhere else.
 */
import { normalizeMessageProvenance } from "@riziro/shared/provenance";
import type { AgentWorkspace, DroppedFile, SavedFile } from "@riziro/shared/messages";
import type { AgentSessionRecord } from "@riziro/shared/sessions";
import type { NewSession } from "../../workplace/sessions";
import { entriesOf } from "./chat/file-tree";
import type { BotChannel, MessengersPorts } from "./ports";

type Soon<Value> = Value | Promise<Value>;

type ReceivedBytes = DroppedFile & { data: Uint8Array };

export interface Desk {
  /** Of another machine. */
  coreId?: string;
  /** A Core runs the sessions, there or here. */
  isOnCore: boolean;
  /** Archived ones too. */
  listSessions(): Soon<readonly AgentSessionRecord[]>;
  getSession(id: string): Soon<AgentSessionRecord | undefined>;
  listWorkspaces(): Soon<readonly AgentWorkspace[]>;
  listChannels(): Soon<readonly BotChannel[]>;
  createSession(input: NewSession): Soon<AgentSessionRecord>;
  chooseModel(id: string, channelId: string, modelId: string): Soon<unknown>;
  /** What lies in its folder. */
  filesOf(session: AgentSessionRecord): Soon<readonly { name: string; isDirectory: boolean }[]>;
  /** Under names that are free there. */
  saveFiles(id: string, files: ReceivedBytes[]): Promise<SavedFile[]>;
  /** The session has taken on what one of the triggers stands for, in this life of the host or an earlier one. */
  hasRun(id: string, triggerIds: readonly string[]): Soon<boolean>;
}

type DeskPorts = Pick<
  MessengersPorts,
  "sessions" | "runs" | "listChannels" | "saveSessionFiles" | "coreHasData" | "findCore"
>;

export function deskOf(ports: DeskPorts, coreId: string | undefined): Desk {
  return coreId === undefined ? deskHere(ports) : deskElsewhere(ports, coreId);
}

function deskHere({ sessions, runs, listChannels, saveSessionFiles, coreHasData }: DeskPorts): Desk {
  return {
    listChannels,
    isOnCore: coreHasData(),
    saveFiles: saveSessionFiles,
    listSessions: () => sessions.listSessions(true),
    getSession: sessions.getSession,
    listWorkspaces: sessions.listWorkspaces,
    createSession: sessions.createSession,
    chooseModel: sessions.chooseModel,
    filesOf: ({ id }) =>
      entriesOf(sessions.foldersOf(id).workDir)
        .filter(({ name }) => !sessions.isOwnState(id, name))
        .map((entry) => ({ name: entry.name, isDirectory: entry.isDirectory() })),
    hasRun: (_, triggerIds) => triggerIds.some((id) => runs.findRunByTrigger(id)),
  };
}

function deskElsewhere({ findCore }: DeskPorts, coreId: string): Desk {
  const gone = () =>
    Promise.reject(new Error("这个聊天的会话在另一台内核上，而它已经从 Riziro 中移除。发送 /new 在这台电脑上重新开始"));
  const { ask } = findCore(coreId) ?? { ask: gone };
  return {
    coreId,
    isOnCore: true,
    listSessions: () => ask("agent:list-sessions", true),
    getSession: async (id) => (await ask("agent:get-session-meta", id)) ?? undefined,
    listWorkspaces: () => ask("agent:list-workspaces"),
    listChannels: () => ask("core-target:channels"),
    createSession: ({ title, channelId, workspaceId, modelId }) =>
      ask("agent:create-session", title, channelId, workspaceId, modelId),
    chooseModel: (id, channelId, modelId) => ask("agent:update-session-model", id, channelId, modelId),
    async filesOf({ id: sessionId, workspaceId }) {
      const folder = workspaceId && (await ask("agent:get-session-path", workspaceId, sessionId));
      return folder ? ask("agent:list-directory", folder, { sessionId }) : [];
    },
    async saveFiles(sessionId, files) {
      const saved: SavedFile[] = [];
      for (const { data, ...file } of files) {
        // It gets them as JSON, which has no bytes, and a request has no room for many.
        const written = { ...file, data: Buffer.from(data).toString("base64") };
        saved.push(...(await ask("agent:save-files-to-session", { sessionId, files: [written] })));
      }
      return saved;
    },
    async hasRun(id, triggerIds) {
      const { messages } = await ask("agent:get-sdk-messages", id, { turns: 2 });
      return messages.some(({ _provenance }) =>
        triggerIds.includes(normalizeMessageProvenance(_provenance)?.triggerId ?? ""),
      );
    },
  };
}
