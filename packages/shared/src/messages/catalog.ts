/*
 * Merges the message groups into one object at load, and derives from it both the lookup by name
 * and the types that describe names, arguments and answers. A message added to a listed group
 * shows up in all of these by itself, while a new group has to be imported and passed to `oneOf`.
 * The types read each row's own type, so they depend on the merge keeping exact keys and rows.
 */
import type { CoreService } from "../core/families";
import { accountMessages } from "./account";
import { agentRunMessages } from "./agent-runs";
import { agentSessionMessages } from "./agent-sessions";
import { automationMessages } from "./automations";
import { botMessages } from "./bots";
import { browserMessages } from "./browser";
import { channelMessages } from "./channels";
import { chatMessages } from "./chat";
import { chatToolMessages } from "./chat-tools";
import { coreTargetMessages } from "./core-targets";
import { desktopServiceMessages } from "./desktop-services";
import { draftMessages } from "./drafts";
import { environmentMessages } from "./environment";
import { fileMessages } from "./files";
import { goalMessages } from "./goals";
import { larkMessages } from "./lark";
import { mcpServerMessages } from "./mcp-servers";
import { memoryMessages } from "./memory";
import { phoneMessages } from "./phone";
import { planningMessages } from "./planning";
import { pluginMessages } from "./plugins";
import { presetMessages } from "./presets";
import { previewMessages } from "./previews";
import { quickInputMessages } from "./quick-input";
import type { MessageKind, MessageRow } from "./row";
import { sessionFileMessages } from "./session-files";
import { settingsMessages } from "./settings";
import { skillMessages } from "./skills";
import { storageMessages } from "./storage";
import { taskServiceMessages } from "./task-service";
import { terminalMessages } from "./terminals";
import { updateMessages } from "./updates";
import { waitingMessageMessages } from "./waiting-messages";
import { windowMessages } from "./window";
import { workspaceMessages } from "./workspaces";

/** Every message between page and host, by name. */
export const messageCatalog = oneOf(
  accountMessages,
  agentRunMessages,
  agentSessionMessages,
  automationMessages,
  botMessages,
  browserMessages,
  channelMessages,
  chatMessages,
  chatToolMessages,
  coreTargetMessages,
  desktopServiceMessages,
  draftMessages,
  environmentMessages,
  fileMessages,
  goalMessages,
  larkMessages,
  mcpServerMessages,
  memoryMessages,
  phoneMessages,
  planningMessages,
  pluginMessages,
  presetMessages,
  previewMessages,
  quickInputMessages,
  sessionFileMessages,
  settingsMessages,
  skillMessages,
  storageMessages,
  taskServiceMessages,
  terminalMessages,
  updateMessages,
  waitingMessageMessages,
  windowMessages,
  workspaceMessages,
);

/**
 * Intersects the groups one by one and ends in `unknown`, which adds nothing to an intersection:
 * for [A, B] the result is A & B.
 */
type All<Groups> = Groups extends readonly [infer First, ...infer Rest] ? First & All<Rest> : unknown;

/** Every start of a page waits for this. Spreading the groups into a literal takes thirty times as long. */
function oneOf<Groups extends readonly object[]>(...groups: Groups): All<Groups> {
  // Where two groups share a name, the later row silently replaces the earlier one, so names must
  // be unique across groups. The empty target keeps the groups themselves unchanged. The catalog
  // above calls this function before its declaration, which works because function declarations
  // are hoisted.
  return Object.assign({}, ...groups) as All<Groups>;
}

export type MessageCatalog = typeof messageCatalog;
export type MessageName = keyof MessageCatalog;
/**
 * Maps each name to itself or to `never`, then indexes by all names, which yields a union from
 * which `never` vanishes. `Kind` may be a union itself, and a row then matches with any of its
 * members.
 */
export type NameOfKind<Kind extends MessageKind> = {
  [Name in MessageName]: MessageCatalog[Name] extends { readonly kind: Kind } ? Name : never;
}[MessageName];

export type RequestName = NameOfKind<"request">;
/** The requests that a Core may answer. */
export type ServedName = {
  [Name in RequestName]: MessageCatalog[Name] extends { readonly core: CoreService } ? Name : never;
}[RequestName];
export type NoticeName = NameOfKind<"notice">;
export type SynchronousName = NameOfKind<"sync">;
/** Everything that the host sends to a page. */
export type PushName = NameOfKind<"push" | "window-request">;

export type ArgumentsOf<Name extends MessageName> = MessageCatalog[Name]["types"]["arguments"];
export type AnswerOf<Name extends MessageName> = MessageCatalog[Name]["types"]["answer"];

/**
 * The wider type allows a lookup with any string, and makes the compiler check that each merged
 * row is a `MessageRow`.
 */
const rows: Readonly<Record<string, MessageRow>> = messageCatalog;

export function messageRow(name: string): MessageRow | undefined {
  // Without the own-key check, an inherited name such as "toString" would return a function typed
  // as a row.
  return Object.hasOwn(rows, name) ? rows[name] : undefined;
}
