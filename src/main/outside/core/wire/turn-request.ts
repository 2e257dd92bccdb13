import type { EveryField } from "@riziro/shared";
import type { AgentSendRequest } from "@riziro/shared/messages";
import { AGENT_RUNTIMES } from "@riziro/shared/sessions";
import type { RunRequest } from "../../../agents/runs";
import type { CoreCall } from "./calls";

/** What the person wants of the turn beside its text. A Core may do without what it does not know. */
const wishes = {
  channelId: true,
  modelId: true,
  workspaceId: true,
  agentRuntime: true,
  startedAt: true,
  permissionModeOverride: true,
  additionalDirectories: true,
  mentionedSkills: true,
  mentionedMcpServers: true,
  mentionedSessionIds: true,
  readsOnly: true,
  asksInReply: true,
} satisfies EveryField<Message, "userMessage" | "rawUserMessage" | "uuid">;

type Message = Omit<AgentSendRequest, "sessionId"> & Pick<RunRequest, "readsOnly" | "asksInReply">;

/** What begins a turn. Why it runs is a person's message, unless `context` says otherwise. */
export function turnRequest(sessionId: string, message: Message, context?: object): CoreCall {
  const { userMessage, rawUserMessage = userMessage, uuid = crypto.randomUUID(), agentRuntime } = message;
  const isCompaction = agentRuntime && !AGENT_RUNTIMES[agentRuntime].isProgram && isAboutCompaction(userMessage);
  const wanted = Object.entries(message).filter(([field]) => Object.hasOwn(wishes, field));
  return {
    route: "sendMessage",
    id: sessionId,
    body: {
      ...Object.fromEntries(wanted),
      uuid,
      prompt: userMessage,
      rawUserMessage,
      ...(isCompaction && { compactRequest: true }),
      context: context ?? contextOfPerson(sessionId, uuid),
    },
  };
}

/** Only some runtimes know it as a command, so whoever sends it says in which one the session runs. */
export const isAboutCompaction = (message: string): boolean => message.trim() === "/compact";

function contextOfPerson(sessionId: string, uuid: string) {
  const actor = { type: "user" };
  const authorization = { kind: "direct", sourceRef: { type: "message", id: uuid } };
  const trigger = { schemaVersion: 1, id: `message:${sessionId}:${uuid}`, kind: "user_message", actor, authorization };
  return { trigger: { ...trigger, createdAt: Date.now() }, messageAuthor: actor };
}
