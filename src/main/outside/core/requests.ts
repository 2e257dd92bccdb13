/**
 * How a page's request is written for a Core. Most are an operation of their family, which needs nothing here. Only what
 * the protocol writes otherwise has an entry.
 */
import { isRecord } from "@riziro/shared";
import type { CoreFamilyName } from "@riziro/shared/core";
import { operationPlace, UNSAFE_STOP, type CoreOperation, type CoreRoute } from "@riziro/shared/core";
import { AGENT_RUNTIMES } from "@riziro/shared/sessions";
import type { ArgumentsOf, AutomationMaintenanceRequest, RequestName } from "@riziro/shared/messages";

/** One request over HTTP. */
export interface CoreCall {
  route: CoreRoute;
  /** What stands in the route's path. */
  id?: string | undefined;
  query?: Readonly<Record<string, unknown>>;
  body?: unknown;
  /** For what is answered at once or not at all. */
  timeoutMs?: number;
  /** A session: it must not overtake a message that is on its way there. */
  behindMessageTo?: string;
  /** Who has lost its answer can ask for it again. */
  isDoneOnce?: boolean;
}

type OwnRoutes = { readonly [Name in RequestName]?: (...args: ArgumentsOf<Name>) => CoreCall };

const ownRoutes: OwnRoutes = {
  "agent:rename-attached-file": (path, name, access) => ({
    route: "renameFile",
    id: access?.sessionId,
    body: { path, name },
  }),
  "agent:move-attached-file": (path, toDir, access) => ({
    route: "moveFile",
    id: access?.sessionId,
    body: { path, toDir },
  }),
  "agent:move-attached-to-trash": (path, access) => ({ route: "trashFile", id: access?.sessionId, body: { path } }),
  "agent:send-message": ({ sessionId, userMessage, rawUserMessage = userMessage, ...request }) => {
    const { uuid = crypto.randomUUID(), agentRuntime } = request;
    const isCompaction = agentRuntime && !AGENT_RUNTIMES[agentRuntime].isProgram && userMessage.trim() === "/compact";
    return {
      route: "sendMessage",
      id: sessionId,
      body: {
        ...request,
        uuid,
        prompt: userMessage,
        rawUserMessage,
        ...(isCompaction && { compactRequest: true }),
        context: contextOfPerson(sessionId, uuid),
      },
    };
  },
};

/** Why the turn runs: a person has written. */
function contextOfPerson(sessionId: string, uuid: string) {
  const actor = { type: "user" };
  const authorization = { kind: "direct", sourceRef: { type: "message", id: uuid } };
  const trigger = { schemaVersion: 1, id: `message:${sessionId}:${uuid}`, kind: "user_message", actor, authorization };
  return { trigger: { ...trigger, createdAt: Date.now() }, messageAuthor: actor };
}

type Operation = readonly [operation: string, args: readonly unknown[]];

/** A Core has one set of operations for presets of all scopes: the person's own have no workspace. */
const operationsOfPages: Readonly<Record<string, (args: readonly unknown[]) => Operation>> = {
  "chat:stop-generation"(args) {
    // Another reply may be written by now.
    if (typeof args[1] !== "string" || !args[1]) throw new Error(UNSAFE_STOP);
    return ["chat:stop-generation", args];
  },
  snoozePlanningReminder([input]) {
    const { id, minutes } = input as { id: string; minutes: number };
    return ["snoozePlanningReminder", [id, minutes]];
  },
  getAllWorkspaceSkills: (args) => ["getAllWorkspaceSkills", [...args, true]],
  createGlobalAgentPreset: (args) => ["createAgentPreset", [null, ...args]],
  updateGlobalAgentPreset: (args) => ["updateAgentPreset", [null, ...args]],
  deleteGlobalAgentPreset([reference]) {
    const { presetScope, presetId } = (reference ?? {}) as Record<string, unknown>;
    if (presetScope !== "user-global" || typeof presetId !== "string" || presetId.trim() === "") {
      throw new Error("只允许删除明确引用的用户全局预设");
    }
    return ["deleteAgentPreset", [null, presetId]];
  },
};

/** So many of the page's arguments: a Core's plans are not divided by workspaces. */
const argumentsOfPlans: Readonly<Record<string, number>> = {
  deleteTodo: 1,
  deleteCalendarEvent: 1,
  deletePlanningGroup: 2,
  deletePlanningTag: 1,
  listPlanningGroups: 1,
  listPlanningTags: 0,
  listActivePlanningReminders: 0,
  acknowledgePlanningReminder: 1,
};

type AutomationOperation = readonly [operation: string, payload?: Record<string, unknown>];

function automationInput(given: unknown): Record<string, unknown> {
  if (!isRecord(given)) throw new Error("Automation输入必须是对象");
  return given;
}
/** A Core knows a change again by its id. */
const automationOperations: Readonly<Record<string, (args: readonly unknown[]) => AutomationOperation>> = {
  "automation:list": () => ["list"],
  "automation:create"([given]) {
    const { operationId, ...input } = automationInput(given);
    const { timeZone = Intl.DateTimeFormat().resolvedOptions().timeZone } = input;
    return ["create", { input: { ...input, timeZone }, operationId }];
  },
  "automation:update"([given]) {
    const { operationId, ...input } = automationInput(given);
    return ["update", { input, operationId }];
  },
  "automation:toggle"([id, active]) {
    if (typeof active !== "boolean") throw new Error("active必须是boolean");
    return ["update", { input: { id, active } }];
  },
  "automation:delete": ([id]) => ["delete", { id }],
  "automation:run-now": ([id]) => ["run_now", { id }],
  "automation:maintenance"([request]) {
    const { operation, workspaceId, expectedHash, id } = request as AutomationMaintenanceRequest;
    return [operation, { workspaceId, expectedHash, id }];
  },
};

/** What the Core calls it. */
export function operationFor(asked: string, args: readonly unknown[], fields?: readonly string[]): Operation {
  if (fields) return [asked, [Object.fromEntries(fields.map((field, place) => [field, args[place]]))]];
  const automation = automationOperations[asked]?.(args);
  if (!automation) return operationsOfPages[asked]?.(args) ?? [asked, args.slice(0, argumentsOfPlans[asked])];
  const [operation, { operationId, ...payload } = {}] = automation;
  const given = typeof operationId === "string" && operationId.trim();
  return [operation, [{ ...payload, operationId: given || crypto.randomUUID() }]];
}

/** Who hears nothing of these asks again what became of them. */
const promptOperations = new Set(["chat:submit-request", "chat:request-status", "chat:stop-generation"]);
const PROMPT_MS = 20_000;
/** Somebody sits before an empty list. */
const LIST_MS = 30_000;

/** Its answer is a list; of files it is a tree. */
export const answersList = (operation: string): boolean => /list/i.test(operation) && !operation.endsWith("Files");

export function callFor(
  name: RequestName,
  family: CoreFamilyName,
  [operation, args]: Operation,
  profilePassword?: string,
): CoreCall {
  const ownRoute = ownRoutes[name] as ((...args: readonly unknown[]) => CoreCall) | undefined;
  if (ownRoute) return ownRoute(...args);
  return {
    route: "operation",
    id: operationPlace(family),
    ...(answersList(operation) && { timeoutMs: LIST_MS }),
    ...(promptOperations.has(operation) && { timeoutMs: PROMPT_MS }),
    ...(family === "planning" && operation.startsWith("create") && { isDoneOnce: true }),
    ...(name === "agent:stop" && { behindMessageTo: String(args[0]) }),
    body: { operation, args, ...(profilePassword && { profilePassword }) } satisfies CoreOperation,
  };
}
