/** What a task asks for, and what must hold before anybody takes it. All of it comes from another program. */
import { isSafePathSegment } from "@riziro/shared/paths";
import * as z from "zod";
import { ProtocolError } from "./protocol-error";

const PROTOCOL_VERSIONS = ["1.0"];
const MOST_ID_CHARACTERS = 128;
/**
 * The context itself is depth 0, so an object at depth 64 still passes and one at depth 65 is
 * refused; a plain value at depth 65 is not counted.
 */
const DEEPEST_CONTEXT = 64;

const id = z.string().max(MOST_ID_CHARACTERS);
/**
 * Only the types are checked here. Ranges and contradictions between the fields are left to
 * checkPolicy, which answers with POLICY_VIOLATION instead of VALIDATION_FAILED.
 */
const policySchema = z.object({
  /** Every other value, and none, is a task that writes. */
  workspaceMode: z.string().optional(),
  writeIntent: z.object({ paths: z.array(z.string()).optional(), conflictStrategy: z.string().optional() }).optional(),
  allowDelegation: z.boolean().optional(),
  maxDelegationDepth: z.number().optional(),
  maxChildren: z.number().optional(),
  timeoutSeconds: z.number().optional(),
  allowedCapabilities: z.array(z.string()).optional(),
  retryClass: z.string().optional(),
});
/**
 * The ids and the objective may be missing at this stage; validateTaskRequest refuses that later
 * with a message for each case. An absent context uses prefault, not default, because the empty
 * object must still go through the inner schema to get its empty files and notes. Context is
 * loose, so unknown fields survive for secretFieldsIn to look at, while unknown fields of the
 * payload and the policy are dropped.
 */
const payloadSchema = z.object({
  taskId: id.optional(),
  objective: z.string().optional(),
  workspaceId: id.optional(),
  targetAgentId: id.optional(),
  orchestratorAgentId: id.optional(),
  constraints: z.array(z.string()).default([]),
  context: z.looseObject({ files: z.array(z.string()).default([]), notes: z.string().default("") }).prefault({}),
  preset: id.optional(),
  policy: policySchema.default({}),
});

export interface Envelope {
  requestId: string;
  actor: { agentId: string };
  payload: z.output<typeof payloadSchema>;
}

type RequestSource = { type: "request"; id: string };

/**
 * The omitted fields are optional in the payload and come back here as required ones.
 */
export interface TaskRequest extends Omit<Envelope["payload"], TaskIdField> {
  schemaVersion: 1;
  taskId: string;
  objective: string;
  workspaceId: string;
  targetAgentId: string;
  requesterAgentId: string;
  orchestratorAgentId: string;
  origin: { actor: { type: "external"; id: string }; source: RequestSource };
  authorization: { kind: "external"; sourceRef: RequestSource };
}
type TaskIdField = "taskId" | "objective" | "workspaceId" | "targetAgentId" | "orchestratorAgentId";

export const SAFE_TO_RETRY = "safe_to_retry";

/**
 * A misspelled mode such as "read_shared" counts as writing too, and checkPolicy then demands
 * writeIntent.paths.
 */
export const isWriting = ({ policy }: Pick<TaskRequest, "policy">): boolean => policy.workspaceMode !== "read-shared";

const invalid = (message: string) => new ProtocolError("VALIDATION_FAILED", message);
/** Files are named after it. */
export const isTaskId = (value: unknown): boolean => isSafePathSegment(value) && /^[\w.-]+$/.test(value);
const isBlank = (value: unknown) => typeof value !== "string" || value.trim() === "";

export function validateProtocolEnvelope(given: Readonly<Record<string, unknown>>): Envelope {
  const { protocolVersion: version, requestId, actor, payload } = given;
  if (!PROTOCOL_VERSIONS.includes(version as string)) {
    // Only a string or a number is quoted back; an object or a missing value is reported as not
    // given.
    const given = typeof version === "string" || typeof version === "number" ? version : "未提供";
    const supported = PROTOCOL_VERSIONS.join(", ");
    throw new ProtocolError("PROTOCOL_VERSION_UNSUPPORTED", `不支持的协议版本：${given}（当前支持 ${supported}）`);
  }
  if (isBlank(requestId)) throw invalid("requestId 不能为空（幂等依赖该字段）");
  if (!id.safeParse(requestId).success) throw invalid(`requestId 不能超过 ${MOST_ID_CHARACTERS} 个字符`);
  // Object() turns null and undefined into an empty object, so a missing actor ends in the refusal
  // below and not in a TypeError.
  const { agentId } = Object(actor) as { agentId?: unknown };
  if (typeof agentId !== "string" || agentId === "") throw invalid("actor.agentId 不能为空");

  const parsed = payloadSchema.safeParse(payload ?? {});
  if (!parsed.success) {
    // The message names the places of the faulty fields, such as "policy.maxChildren", and not
    // their values. A payload that is no object at all has an empty path and is called "payload".
    throw invalid(
      `任务字段格式不正确：${parsed.error.issues.map(({ path }) => path.join(".") || "payload").join("、")}`,
    );
  }
  return { requestId: requestId as string, actor: { agentId }, payload: parsed.data };
}

export function validateTaskRequest(
  request: Omit<TaskRequest, TaskIdField | "schemaVersion"> &
    Partial<Record<TaskIdField, string>> & { schemaVersion?: number },
): asserts request is TaskRequest {
  const { schemaVersion = 1, taskId, policy, context } = request;
  if (schemaVersion !== 1) throw invalid(`不支持的任务来源版本：${schemaVersion}`);
  if (isBlank(taskId)) throw invalid("taskId 不能为空");
  if (!isTaskId(taskId)) {
    throw invalid("taskId 只能由字母、数字、“.”、“_”和“-”组成，并且是可用的文件名");
  }
  if (isBlank(request.objective)) throw invalid("任务 objective 不能为空");
  if (isBlank(request.workspaceId)) throw invalid("workspaceId 不能为空：任务必须绑定明确工作区");
  if (!request.targetAgentId || !request.requesterAgentId || !request.orchestratorAgentId) {
    throw invalid("requesterAgentId / orchestratorAgentId / targetAgentId 均为必填（审计与路由依赖）");
  }
  checkPolicy(request, policy);
  const hits = secretFieldsIn(context);
  if (hits.length === 0) return;
  // The hits are paths only, so the refusal does not repeat the values it complains about.
  throw new ProtocolError(
    "SENSITIVE_INLINE_CONTENT",
    `任务上下文包含疑似敏感字段：${hits.join("、")}。敏感内容只通过受控引用传递`,
    { details: { hits } },
  );
}

function checkPolicy(request: Pick<TaskRequest, "policy">, policy: TaskRequest["policy"]): void {
  // The defaults exist to let missing fields pass the bounds. The 1 for timeoutSeconds is not a
  // timeout that gets applied to the task.
  const { allowDelegation, maxDelegationDepth = 0, maxChildren = 0, timeoutSeconds = 1, writeIntent } = policy;
  const violation = (message: string) => new ProtocolError("POLICY_VIOLATION", message);
  if (maxDelegationDepth < 0 || maxChildren < 0 || timeoutSeconds <= 0) {
    throw violation("policy 边界非法：maxDelegationDepth/maxChildren 不能为负，timeoutSeconds 必须为正");
  }
  // A missing allowDelegation counts as false: { maxChildren: 2 } alone is refused, { maxChildren:
  // 0 } passes.
  if (!allowDelegation && (maxDelegationDepth > 0 || maxChildren > 0)) {
    throw violation("policy 自相矛盾：allowDelegation=false 时 maxDelegationDepth/maxChildren 必须为 0");
  }
  const namesPaths = Boolean(writeIntent?.paths?.length);
  if (!isWriting(request) && namesPaths) throw violation("read-shared 模式禁止声明写意图");
  if (isWriting(request) && !namesPaths) {
    throw violation("写模式任务必须声明 writeIntent.paths（预期路径与冲突策略）");
  }
}

/** "maxTokens" and the like count something. */
const SECRET_FIELD = /passw(or)?d|secret|api_?key|private_?key|access_?key|credential|authorization|cookie|token$/i;

/**
 * Walks the context with a stack of its own instead of recursion. For { "api-key": "x", a: [{
 * token: 1 }] } it returns "context.api-key" and "context.a.0.token".
 */
function secretFieldsIn(context: object): string[] {
  const hits: string[] = [];
  const open: [path: string, value: unknown, depth: number][] = [["context", context, 0]];
  for (let next = open.pop(); next; next = open.pop()) {
    const [path, value, depth] = next;
    if (typeof value !== "object" || value === null) continue;
    if (depth > DEEPEST_CONTEXT) throw invalid(`context 的层级不能超过 ${DEEPEST_CONTEXT}`);
    for (const [name, inner] of Object.entries(value)) {
      const place = `${path}.${name}`;
      // Array indexes are not tested as names. Hyphens become underscores so that "api-key" meets
      // the same pattern as "api_key". What lies inside a hit is not searched further.
      if (!Array.isArray(value) && SECRET_FIELD.test(name.replaceAll("-", "_"))) hits.push(place);
      else open.push([place, inner, depth + 1]);
    }
  }
  return hits;
}
