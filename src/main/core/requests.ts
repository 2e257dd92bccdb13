/**
 * How a page's request is written for a Core. Most are an operation of their family, which needs nothing here. Only what
 * the protocol writes otherwise has an entry.
 */
import type { CoreFamilyName } from "@riziro/shared/core";
import { operationPlace, type CoreOperation, type CoreRoute } from "@riziro/shared/core";
import type { ArgumentsOf, RequestName } from "@riziro/shared/messages";

/** One request over HTTP. */
export interface CoreCall {
  route: CoreRoute;
  /** What stands in the route's path. */
  id?: string;
  query?: Readonly<Record<string, unknown>>;
  body?: unknown;
}

type OwnRoutes = { readonly [Name in RequestName]?: (...args: ArgumentsOf<Name>) => CoreCall };

const ownRoutes: OwnRoutes = {
  "agent:create-session": (title, channelId, workspaceId, modelId, presetId) => ({
    route: "createSession",
    body: { title, channelId, workspaceId, modelId, presetId },
  }),
  "agent:send-message": ({ sessionId, userMessage, rawUserMessage = userMessage, ...request }) => {
    const { uuid = crypto.randomUUID(), agentRuntime } = request;
    const isCompaction = agentRuntime === "pi" && userMessage.trim() === "/compact";
    return {
      route: "sendMessage",
      id: sessionId,
      body: {
        ...{ ...request, uuid, prompt: userMessage, rawUserMessage },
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

/** What the Core calls it. */
export const operationFor = (asked: string, args: readonly unknown[]): Operation =>
  operationsOfPages[asked]?.(args) ?? [asked, args];

export function callFor(name: RequestName, family: CoreFamilyName, [operation, args]: Operation): CoreCall {
  const ownRoute = ownRoutes[name] as ((...args: readonly unknown[]) => CoreCall) | undefined;
  if (ownRoute) return ownRoute(...args);
  return { route: "operation", id: operationPlace(family), body: { operation, args } satisfies CoreOperation };
}
