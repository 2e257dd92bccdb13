/** What the words in `operations.ts` stand for. Whatever has no entry is text. */
import * as z from "zod";

/**
 * Describes with zod what a request may contain, in three tables: `forms` by the word for an
 * argument, `bodies` and `queries` by route. Strict objects refuse fields they don't know, loose
 * ones let them pass, so a new field has to be entered here before a strict form takes it. What
 * comes in the address is text, which is why `queries` coerces its numbers: `"20"` becomes 20 and
 * is then held against the limits.
 */
const text = z.string();
const texts = z.array(text);
/**
 * Whole numbers from 0 on; -1 and 1.5 are refused.
 */
const count = z.int().min(0);
const flag = z.boolean();
/**
 * Any object with text keys: its values are not looked at, so whoever uses them can't count on
 * their types.
 */
const record = z.record(text, z.unknown());
/**
 * Empty text is refused, as it could not name a state to compare with.
 */
const revision = z.string().min(1);
const operationId = z.string().min(1);

/**
 * Loose, so further fields of an attachment are kept, not refused.
 */
const attachment = z.looseObject({ id: text, filename: text, mediaType: text, localPath: text, size: count });
/**
 * `messageHistory` must be there and be empty. What is optional is left out when it has nothing to
 * say: an empty list of attachments or tools is refused, and so is `thinkingEnabled: false`. In
 * `fork` the expected tail may be null but not missing.
 */
const question = z.strictObject({
  conversationId: text,
  runId: text,
  userMessage: text,
  messageHistory: z.tuple([]),
  channelId: text,
  modelId: text,
  contextLength: z.number().optional(),
  contextDividers: texts.optional(),
  attachments: z.array(attachment).min(1).optional(),
  thinkingEnabled: z.literal(true).optional(),
  systemMessage: text.optional(),
  enabledToolIds: texts.min(1).optional(),
  /** An edit: the new wording stands beside the old one, unless somebody has written on meanwhile. */
  fork: z.strictObject({ anchorMessageId: text, expectedActiveTailId: text.nullable() }).optional(),
  pendingUserMessageId: text.optional(),
});

/**
 * Later entries replace earlier ones with the same word, so a word should stand in one list only.
 * `login` wants exactly one of `channelId` and `channel`: with both or neither the two comparisons
 * are equal and it is refused. This fits `writeChannelOAuth`, which either updates a channel or
 * creates one.
 */
export const forms: Readonly<Record<string, z.ZodType>> = {
  ...all(count, "limit topK expectedRevision minutes"),
  ...all(flag, "enabled approved accepted includeFiles keepWorkspaceCopy importMarkdown includeInactiveGlobal"),
  ...all(flag, "includeArchived"),
  ...all(
    texts,
    "targetWorkspaceSlugs presetIds path dividers orderedIds paths additionalPaths sessionPaths extraPaths",
  ),
  ...all(record, "input entry patch patches updates reference source replacement target state credentials payload"),
  ...all(record, "event access response claim repo request search options"),
  all: z.literal(true),
  anyWorkspace: text.nullable(),
  password: text.nullable(),
  effort: text.nullable(),
  scope: z.union([text, record]),

  question,
  asked: z.strictObject({ conversationId: text, runId: text }),
  upload: z.strictObject({ conversationId: text, filename: text, mediaType: text, data: text }),

  config: z.strictObject({ servers: z.record(text, record) }),
  definition: z.strictObject({ name: text, entry: record, workspaceIds: texts }),

  newGoal: z.strictObject({ sessionId: text, goal: text, contract: record.optional() }),
  ofSession: z.strictObject({ sessionId: text.optional() }),
  goal: z.strictObject({ goalId: text }),
  goalPatch: z.strictObject({ goalId: text, patch: record }),

  operation: z.strictObject({ operationId }),
  change: z.strictObject({ input: record, operationId }),
  named: z.strictObject({ id: text, operationId }),
  copy: z.strictObject({ workspaceId: text, expectedHash: text.optional(), operationId }),

  forking: z.strictObject({
    revision,
    upToMessageUuid: text.optional(),
    modelId: text.optional(),
    explorationSourceLabel: text.optional(),
  }),
  graphEntry: z.strictObject({ revision, event: record }),
  process: z.strictObject({ pid: count, startTime: z.number() }),
  login: z
    .strictObject({ provider: text, channelId: text.optional(), channel: record.optional(), credentials: record })
    .refine(({ channelId, channel }) => (channelId === undefined) !== (channel === undefined)),
};

/**
 * Gives each word the same form: `all(count, "limit topK")` is `{ limit: count, topK: count }`.
 * Words are parted by exactly one space, as a second one would add an entry with an empty name.
 * Being a function declaration, it can be used above this place.
 */
function all(form: z.ZodType, words: string): Record<string, z.ZodType> {
  return Object.fromEntries(words.split(" ").map((word) => [word, form]));
}

/** What begins a turn. */
const turn = z.strictObject({
  prompt: text,
  rawUserMessage: text,
  uuid: text,
  channelId: text.optional(),
  modelId: text.optional(),
  compactRequest: z.literal(true).optional(),
  startedAt: z.number().optional(),
  context: z.looseObject({
    trigger: z.looseObject({ id: text, kind: text, actor: z.looseObject({ type: text }), authorization: record }),
  }),
  // A desktop that knows more of what the person wants says so. A Core may do without.
  ...optional(text, "workspaceId agentRuntime permissionModeOverride"),
  ...optional(texts, "additionalDirectories mentionedSkills mentionedMcpServers mentionedSessionIds"),
  ...optional(flag, "readsOnly asksInReply"),
});

/**
 * Like `all`, but each field may be missing. Null is still refused.
 */
function optional(form: z.ZodType, words: string): Record<string, z.ZodType> {
  return Object.fromEntries(words.split(" ").map((word) => [word, form.optional()]));
}

/**
 * Spread into both ways of starting a session; a missing channel or model is allowed.
 */
const choice = { channelId: text.optional(), modelId: text.optional() };
/**
 * One path as text, whereas the word `path` in `forms` stands for a list of texts.
 */
const file = { path: text };
/** The bodies of what has a way of its own. */
export const bodies = {
  "POST /connection/pair": z.strictObject({ invitationToken: text, clientName: text }),
  "POST /sessions/configured": z.strictObject({
    useCoreDefaults: z.literal(true),
    title: text.optional(),
    workspaceId: text.optional(),
    presetId: text.optional(),
    ...choice,
  }),
  "POST /workspace-sessions": z.strictObject({ workspaceId: text, ...choice }),
  "POST /sessions/:id/messages": turn,
  "POST /sessions/:id/files/rename": z.strictObject({ ...file, name: text }),
  "POST /sessions/:id/files/move": z.strictObject({ ...file, toDir: text, overwrite: z.literal(true).optional() }),
  "POST /sessions/:id/files/trash": z.strictObject(file),
  "POST /fs/rename": z.strictObject({ ...file, name: text }),
  "POST /fs/move": z.strictObject({ ...file, toDir: text, overwrite: z.literal(true).optional() }),
  "POST /fs/trash": z.strictObject(file),
} as const;

/** The forms of what is asked for in the address. */
export const queries = {
  "GET /identity": z.strictObject({}),
  "GET /sessions/:id/messages/page": z.strictObject({
    tail: z.coerce.number().int().min(1).max(200).optional(),
    turns: z.coerce.number().int().min(1).max(20).optional(),
    before: z.coerce.number().int().min(0).optional(),
  }),
  "GET /sessions/:id/files/preview": z.strictObject(file),
  "GET /fs/preview": z.strictObject(file),
} as const;
