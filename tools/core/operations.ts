/** How the program behind the Core does what was asked for: as its own pages would ask it. */
import type { MemoryPage } from "@riziro/desktop/memory";
import { messageCatalog, type MessageRow, type RequestName } from "@riziro/shared/messages";
import { operationsOf, type Call, type OperationCall, type Place } from "./wire";

/**
 * Turns what is asked of a Core into messages of a page, nearly all of them sent through `ask`. An
 * operation whose arguments must be reshaped has an entry in one of the two tables of works, one
 * that passes its arguments on goes through `askAsPage`, and a request known by its route goes
 * through `follow`. The lookup tables are built once on loading, and no state is kept from one
 * request to the next. A failing message rejects the request, except where `follow` looks for an
 * attachment.
 */
type Work = (...args: never[]) => unknown;
export type Works = Readonly<Record<string, Work>>;

/** As a page asks: by the name of a message. */
export const ask = (page: MemoryPage, name: string, args: readonly unknown[]) =>
  (page.call as (name: RequestName, ...args: readonly unknown[]) => Promise<unknown>)(name as RequestName, ...args);

/** By what the host itself calls the operations of a Core. Other messages that need one of them come after its own. */
const byOperation = new Map(
  (Object.entries(messageCatalog) as [RequestName, MessageRow][])
    .flatMap(([name, { kind, core }]) => (core && kind === "request" ? [[core.operation ?? name, name] as const] : []))
    .reverse(),
);

/** For a Core its channels are its own. */
const ownChannels: Readonly<Record<string, RequestName>> = {
  "core-target:channels": "channel:list",
  "core-target:create-channel": "channel:create",
  "core-target:update-channel": "channel:update",
  "core-target:delete-channel": "channel:delete",
  "core-target:fetch-models": "channel:fetch-models",
  "core-target:test-channel": "channel:test-direct",
};

interface Automation {
  input?: object;
  id?: string;
}
/**
 * `revision` is the state of the session that the asker last saw. It serves the comparison alone
 * and is taken off before the other fields go on.
 */
interface Revised {
  revision: string;
  [field: string]: unknown;
}

/** What the host is asked for in other words, or in several steps. */
export function createWorks(page: MemoryPage): Works {
  const call = (name: string, ...args: unknown[]) => ask(page, name, args);
  // One message is enough, as only the revision that comes with it is used.
  const revisionOf = async (id: string) =>
    ((await call("agent:get-sdk-messages", id, { tail: 1 })) as { revision: string }).revision;
  // Throws when the session has another revision than the asker expects, so its callers must await
  // it before they change anything.
  async function assertRevision(sessionId: string, revision: string): Promise<void> {
    if ((await revisionOf(sessionId)) !== revision) throw new Error("会话已变化，请刷新后重试");
  }
  // Three texts in a row are easily swapped: the order is session, visualization, revision, here
  // and in the works that spread `place` into it.
  const shown = (sessionId: string, id: string, revision: string) => ({ sessionId, id, revision });
  /** The person's own presets have no workspace. */
  const inAnyWorkspace = (own: string, global: string, asGlobal = (...args: unknown[]) => args) =>
    ((slug: string | null, ...args: unknown[]) =>
      slug === null ? call(global, ...asGlobal(...args)) : call(own, slug, ...args)) as Work;

  return {
    // Hands out the value that `fork` and `graph_append` want back, read in the same way as the
    // one they compare it with.
    native_snapshot: async (sessionId: string) => ({ sessionId, revision: await revisionOf(sessionId) }),
    async fork(sessionId: string, { revision, ...request }: Revised) {
      await assertRevision(sessionId, revision);
      return call("agent:fork-session", { sessionId, ...request });
    },
    // Unlike `fork`, this message takes the session and the event as two arguments, not as one
    // object.
    async graph_append(sessionId: string, { revision, event }: Revised) {
      await assertRevision(sessionId, revision);
      return call("agent:append-graph-event", sessionId, event);
    },
    kill_session_process: (sessionId: string, process: object) => call("agent:kill-process", { sessionId, ...process }),

    getAllWorkspaceSkills: (slug: string) => call("agent:get-skills", slug),
    // Answered without asking the page: there is no folder to name.
    getWorkspaceSkillsDir: () => null,
    createAgentPreset: inAnyWorkspace("agent:create-preset", "agent:create-global-preset"),
    updateAgentPreset: inAnyWorkspace("agent:update-preset", "agent:update-global-preset"),
    deleteAgentPreset: inAnyWorkspace("agent:delete-preset", "agent:delete-global-preset", (presetId) => [
      { presetScope: "user-global", presetId },
    ]),
    /** Nobody sits before its dialogs. */
    exportAgentPresets: () => null,
    importAgentPresets: () => null,

    readVisualization: (...place: [string, string, string]) => call("visualization:read", shown(...place)),
    readVisualizationViewState: (...place: [string, string, string]) =>
      call("visualization:view-state", shown(...place)),
    // The state goes into the same object as the three names, while the two readings above send
    // those names alone.
    saveVisualizationViewState: (sessionId: string, id: string, revision: string, state: object) =>
      call("visualization:save-view-state", { ...shown(sessionId, id, revision), state }),

    snoozePlanningReminder: (id: string, minutes: number) => call("planning:snooze-reminder", { id, minutes }),

    // The credentials are kept as JSON text in `apiKey`: `{ a: 1 }` becomes `{"a":1}`. With a
    // `channelId` that channel is sent a new `apiKey` and nothing else. Without one a channel is
    // created, and `provider` and `apiKey` stand after the spread so that they win over fields of
    // the same name in `channel`.
    writeChannelOAuth({ provider, channelId, channel, credentials }: Record<string, unknown>) {
      const apiKey = JSON.stringify(credentials);
      return channelId
        ? call("channel:update", channelId, { apiKey })
        : call("channel:create", { ...(channel as object), provider, apiKey });
    },
  } as Works;
}

/** Of automations, whose operations have names as short as those of goals. */
export const createAutomationWorks = (page: MemoryPage): Works => ({
  list: () => page.call("automation:list"),
  // The asker sends one object, and the message gets what lies in its `input`, not the object
  // around it. `delete` and `run_now` unwrap `id` in the same way.
  create: ({ input }: Automation) => ask(page, "automation:create", [input]),
  update: ({ input }: Automation) => ask(page, "automation:update", [input]),
  delete: ({ id }: Automation) => ask(page, "automation:delete", [id]),
  run_now: ({ id }: Automation) => ask(page, "automation:run-now", [id]),
});

/** Requests that need no words of their own. */
export function askAsPage(page: MemoryPage, { operation, args }: OperationCall): Promise<unknown> {
  // The Core's own channels come first, so `core-target:channels` ends as `channel:list` whatever
  // the catalog says. In `byOperation` a later entry replaces an earlier one with the same key; as
  // the list is reversed, the message that stands first in the catalog wins.
  const name = ownChannels[operation] ?? byOperation.get(operation);
  // A name in neither table ends here, before the page is asked anything.
  if (!name) throw new Error(`unsupported operation: ${operation}`);
  return ask(
    page,
    name,
    args.map((argument) => argument ?? undefined),
  );
}

/** Requests that have a way of their own. */
export async function follow(page: MemoryPage, { route, id, given }: Call): Promise<unknown> {
  // The `/fs` routes bring no id. Their session is then undefined, which lets them share a case
  // with the routes of a session.
  const session = id ? { sessionId: id } : undefined;
  // Undefined for routes without a path; only the file cases below use it.
  const { path } = given as { path: string };
  switch (route) {
    case "POST /workspace-sessions": {
      // Taken out by name because the message wants them by position.
      const { workspaceId, channelId, modelId } = given;
      return ask(page, "agent:ensure-project-draft-session", [workspaceId, channelId, modelId]);
    }
    case "POST /sessions/configured": {
      // Here the channel comes before the workspace, the other way round than for a draft session.
      // `useCoreDefaults` is not passed on.
      const { title, channelId, workspaceId, modelId, presetId } = given;
      return ask(page, "agent:create-session", [title, channelId, workspaceId, modelId, presetId]);
    }
    case "POST /sessions/:id/messages": {
      // `prompt` goes on as `userMessage`, and `context` and `compactRequest` are held back. All
      // other fields travel along unchanged, so a new field in the form of a turn reaches the
      // message too. `sessionId` comes after the spread: the id from the address counts.
      const { prompt: userMessage, context: _, compactRequest: __, ...request } = given;
      // Awaited so that a refused message rejects the request instead of being reported as
      // accepted.
      await ask(page, "agent:send-message", [{ ...request, sessionId: id, userMessage }]);
      return { accepted: true, sessionId: id };
    }
    // The page gives the index of the last message, the asker expects the one after it: 9 leaves
    // as 10. Missing `issues` become an empty list.
    case "GET /sessions/:id/messages/page": {
      const {
        endIndex,
        issues = [],
        ...found
      } = (await ask(page, "agent:get-sdk-messages", [id, given])) as {
        endIndex: number;
        issues?: unknown[];
      };
      // A Core names the place after its last message.
      return { ...found, endIndex: endIndex + 1, issues };
    }
    case "GET /sessions/:id/files/preview":
    case "GET /fs/preview": {
      const file = await ask(page, "file:read-binary-base64", [path, session]);
      // Without an id there is no second place to look, and a null answer becomes undefined.
      if (file || !id) return file ?? undefined;
      // What a message of the session has brought lies elsewhere.
      const data = await ask(page, "chat:read-attachment", [path, id]).catch(() => undefined);
      // The attachment comes as bare base64 and is wrapped without a media type: `QUJD` becomes
      // `data:;base64,QUJD`. A failed reading has become undefined above, so it counts as not
      // found.
      return typeof data === "string" ? { resolvedPath: path, dataUrl: `data:;base64,${data}` } : undefined;
    }
    case "POST /sessions/:id/files/rename":
    case "POST /fs/rename":
      return ask(page, "agent:rename-attached-file", [path, given.name, session]);
    case "POST /sessions/:id/files/move":
    case "POST /fs/move":
      return ask(page, "agent:move-attached-file", [path, given.toDir, session]);
    case "POST /sessions/:id/files/trash":
    case "POST /fs/trash":
      return ask(page, "agent:move-attached-to-trash", [path, session]);
    default:
      // A route needs a case above as well as its form, or it fails here.
      throw new Error(`nobody follows ${route}`);
  }
}

/** What an owner's desktop may ask for. An older Core lacks some of it. */
export function capabilities(): string[] {
  // Derived from the operations of a place, so a new one is announced without a change here: `x`
  // in `domain` gives `domain.x.v1`, in `resource` it gives `resource:x`.
  const each = (place: Place, name: (operation: string) => string) => operationsOf(place).map(name);
  return [
    "agent.reads_only.v1",
    "desktop.host.v1",
    "channels.oauth",
    "automation.feishu_destinations.v1",
    "chat",
    "chat.requests.v1",
    "chat.stop.run.v1",
    "chat.tools.v1",
    "chat.tools.configure.v1",
    "chat.tools.credentials.v1",
    "planning",
    "sessions.read",
    "sessions.write",
    "resources.manage",
    "resources.operations.v1",
    ...each("domain", (operation) => `domain.${operation}.v1`),
    ...each("resource", (operation) => `resource:${operation}`),
  ];
}
