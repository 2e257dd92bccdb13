/** What pages send is read through these lists: a field that is not named here never reaches a run. */
import { isAbsolute } from "node:path";
import { readThrough, type EveryField } from "@riziro/shared";
import type { AgentJoinRequest, AgentSendRequest } from "@riziro/shared/messages";
import { EFFORT_LEVELS } from "@riziro/shared/reasoning";
import { optional } from "@riziro/shared/schemas";
import { AGENT_RUNTIME_IDS } from "@riziro/shared/sessions";
import * as z from "zod";

/**
 * From 1 to 500 characters, so an empty id is refused rather than taken for a missing one.
 */
const name = z.string().min(1).max(500);
const names = optional(z.array(name));

const permissionMode = z.enum(["auto", "bypassPermissions", "plan"]);
const runtime = z.enum(AGENT_RUNTIME_IDS);

/**
 * Both requests are built from this table, so a field added here is read in joins too. One
 * relative path in `additionalDirectories` refuses the whole request, not just that entry.
 */
const sendFields = {
  sessionId: name,
  userMessage: z.string(),
  rawUserMessage: optional(z.string()),
  channelId: optional(name),
  modelId: optional(name),
  workspaceId: optional(name),
  agentRuntime: optional(runtime),
  uuid: optional(name),
  startedAt: optional(z.number()),
  permissionModeOverride: optional(permissionMode),
  additionalDirectories: optional(z.array(z.string().refine(isAbsolute))),
  mentionedSkills: names,
  mentionedMcpServers: names,
  mentionedSessionIds: names,
} satisfies EveryField<AgentSendRequest>;
const sendRequest = z.object(sendFields);
/**
 * `uuid` has to stand after the spread: it replaces the optional one, so a join without an id is
 * refused. A missing `interrupt` comes out as false.
 */
const joinRequest = z.object({
  ...sendFields,
  uuid: name,
  interrupt: z.boolean().default(false),
  steers: optional(z.boolean()),
  beginsNone: optional(z.boolean()),
} satisfies EveryField<AgentJoinRequest>);

const reader =
  <Value>(schema: z.ZodType<Value>, refusal: string) =>
  (sent: unknown): Value =>
    readThrough(schema, sent, refusal);

function messageReader<Value extends { userMessage: string }>(schema: z.ZodType<Value>): (sent: unknown) => Value {
  const read = reader(schema, "要发送的消息不完整，请重试");
  return (sent) => {
    const request = read(sent);
    // The schema lets a blank text such as " " through, so it is caught here, once the shape is
    // known. The trimming is for this check alone: the text goes on with its spaces.
    if (!request.userMessage.trim()) throw new Error("消息不能为空");
    return request;
  };
}

export const readSendRequest = messageReader<AgentSendRequest>(sendRequest);
export const readJoinRequest = messageReader<AgentJoinRequest>(joinRequest);
export const readSessionIds = reader(names, "无效的会话列表");
export const readPermissionMode = reader(permissionMode, "无效的权限模式");
export const readRuntime = reader(runtime, "无效的 Agent 内核");
export const readEffort = reader(optional(z.enum(EFFORT_LEVELS)), "无效的推理强度");
