/** Which request of the host's own pages stands behind what a desktop asks of a Core. */
import {
  BINDS_TO_READING,
  LENDS_DESKTOP,
  SIGNS_IN_TO_CHANNELS,
  operationPlace,
  type CoreRoute,
} from "@riziro/shared/core";
import { messageCatalog, type MessageRow, type RequestName } from "@riziro/shared/messages";

const served = (Object.entries(messageCatalog) as [RequestName, MessageRow][]).flatMap(([name, { kind, core }]) =>
  core && kind === "request" ? [{ name, ...core, operation: core.operation ?? name }] : [],
);
const byOperation = new Map(served.map((row) => [`${operationPlace(row.family)} ${row.operation}`, row.name]));

/** For a Core its channels are its own. */
const ownChannels: Readonly<Record<string, RequestName>> = {
  "core-target:channels": "channel:list",
  "core-target:create-channel": "channel:create",
  "core-target:update-channel": "channel:update",
  "core-target:delete-channel": "channel:delete",
  "core-target:fetch-models": "channel:fetch-models",
  "core-target:test-channel": "channel:test-direct",
};

const ofAutomations: Readonly<Record<string, (payload: Record<string, unknown>) => Asked>> = {
  list: () => ["automation:list", []],
  create: ({ input }) => ["automation:create", [input]],
  update: ({ input }) => ["automation:update", [input]],
  delete: ({ id }) => ["automation:delete", [id]],
  run_now: ({ id }) => ["automation:run-now", [id]],
};

export type Asked = readonly [name: RequestName, args: readonly unknown[]];

export function requestFor(
  { route, id }: { route: CoreRoute; id: string },
  body: Record<string, never>,
  query: URLSearchParams,
): Asked {
  switch (route) {
    case "ensureSession": {
      const { workspaceId, channelId, modelId } = body;
      return ["agent:ensure-project-draft-session", [workspaceId, channelId, modelId]];
    }
    case "renameFile":
      return ["agent:rename-attached-file", [body.path, body.name, { sessionId: id }]];
    case "moveFile":
      return ["agent:move-attached-file", [body.path, body.toDir, { sessionId: id }]];
    case "trashFile":
      return ["agent:move-attached-to-trash", [body.path, { sessionId: id }]];
    case "createSession": {
      const { title, channelId, workspaceId, modelId, presetId } = body;
      return ["agent:create-session", [title, channelId, workspaceId, modelId, presetId]];
    }
    case "sendMessage": {
      const { prompt: userMessage, ...request } = body;
      return ["agent:send-message", [{ ...request, sessionId: id, userMessage }]];
    }
    case "messagePage": {
      const page = Object.fromEntries([...query].map(([key, value]) => [key, Number(value)]));
      return ["agent:get-sdk-messages", [id, page]];
    }
    default: {
      const { operation, args = [] } = body as unknown as { operation: string; args?: unknown[] };
      // The person's own presets have no workspace.
      const isGlobal = /^(create|update|delete)AgentPreset$/.test(operation) && args[0] === null;
      if (isGlobal) return globalPreset(operation, args.slice(1));
      const automation = id === "automation" && ofAutomations[operation];
      if (automation) return automation(args[0] as Record<string, unknown>);
      if (operation === "snoozePlanningReminder") {
        const [reminder, minutes] = args;
        return ["planning:snooze-reminder", [{ id: reminder, minutes }]];
      }
      const name = ownChannels[operation] ?? byOperation.get(`${id} ${operation}`);
      if (!name) throw new Error(`unsupported operation: ${operation}`);
      const fields = messageCatalog[name].core?.fields;
      if (fields) return [name, fields.map((field) => (args[0] as Record<string, unknown>)[field])];
      // JSON has no absent argument in the middle of others.
      return [name, args.map((argument) => argument ?? undefined)];
    }
  }
}

function globalPreset(operation: string, args: readonly unknown[]): Asked {
  if (operation === "createAgentPreset") return ["agent:create-global-preset", args];
  if (operation === "updateAgentPreset") return ["agent:update-global-preset", args];
  return ["agent:delete-global-preset", [{ presetScope: "user-global", presetId: args[0] }]];
}

/** By what the host can really answer. */
export function capabilitiesOf(handled: readonly string[]): string[] {
  const operations = served.flatMap(({ name, family, operation }) => {
    if (!handled.includes(name)) return [];
    if (family === "domain") return [`domain.${operation}.v1`];
    return family === "resource" ? [`resource:${operation}`] : [];
  });
  const general = [
    BINDS_TO_READING,
    LENDS_DESKTOP,
    SIGNS_IN_TO_CHANNELS,
    "automation.feishu_destinations.v1",
    "chat",
    "chat.requests.v1",
    "chat.stop.run.v1",
    "chat.tools.v1",
    "chat.tools.configure.v1",
    "chat.tools.credentials.v1",
    "planning",
    "resources.manage",
    "resources.operations.v1",
  ];
  return [...general, ...operations];
}
