import path from "node:path";
import type { AssistantMessage } from "@earendil-works/pi-ai";
import type { AgentSession, ModelRuntime, ResourceLoader, SessionManager } from "@earendil-works/pi-coding-agent";
import type { AgentQueryRequest } from "@riziro/agent-core/contract";
import { firstRetryMs } from "@riziro/agent-core/errors";
import type { PiLibrary } from "../library/load";
import type { Connection } from "../model/connection";
import type { DescribedModel } from "../model/describe-model";
import { tokensOf } from "../messages/convert";
import { batchObjection } from "../tools/conversation-tools";
import type { PiTool } from "../tools/definition";
import { withBrokenReplies } from "./broken-replies";
import { createContextBudget, createImageTranscoder, createToolResultPersist } from "./budget";
import type { Schemas } from "./schemas";
import { summaryInParts } from "./summary-parts";
import { tellFailure } from "./told-failures";
import { tokenDensity } from "./token-density";

interface SessionParts {
  model: DescribedModel;
  connection: Connection;
  manager: SessionManager;
  schemas: Schemas;
  tools: PiTool[];
  systemPrompt: string;
}

/** The library compacts by itself when this much of the model's window is full. */
const COMPACTION_THRESHOLD = 0.8;
const RETRIES = 3;

/** A session of the library that knows only what it is given here: no file of the person's, no setting of a folder. */
export async function openSession(
  pi: PiLibrary,
  request: AgentQueryRequest,
  parts: SessionParts,
): Promise<AgentSession> {
  const { model, connection, schemas, tools } = parts;
  const { api, baseUrl, contextWindow, id } = model.entry;
  const modelRuntime = await createModelRuntime(pi);
  // The name is the same in every turn: the library hands signed thinking back only to the provider that it came from.
  const provider = `riziro-${request.credentials.provider}-${request.sessionId}`;
  // Never with the key: here the library would run one that begins with "!" as a command.
  modelRuntime.registerProvider(provider, { api, baseUrl, models: [model.entry] });
  await modelRuntime.setRuntimeApiKey(provider, connection.key);
  const registered = modelRuntime.getModel(provider, id);
  if (!registered) throw new Error(`Pi model registration failed: ${id}`);

  const reserveTokens = Math.round(contextWindow * (1 - COMPACTION_THRESHOLD));
  const settingsManager = pi.SettingsManager.inMemory({
    cacheWarming: "off",
    // A hundred tasks that end together would otherwise be told in a hundred requests.
    followUpMode: "all",
    compaction: { reserveTokens, keepRecentTokens: Math.min(20_000, reserveTokens) },
    retry: {
      maxRetries: RETRIES,
      baseDelayMs: firstRetryMs(2_000),
      // Retries of the makers' clients would multiply with these, and nobody would be told of them.
      provider: { maxRetries: 0 },
    },
  });
  const { session } = await pi.createAgentSession({
    cwd: request.cwd,
    agentDir: request.stateDirectories.runtime,
    modelRuntime,
    model: registered,
    thinkingLevel: model.reasoning.level,
    sessionManager: parts.manager,
    settingsManager,
    resourceLoader: resourcesOf(pi, parts.systemPrompt),
    // Ours take the place of the library's tools of the same names, and no others are offered.
    customTools: tools.map(schemas.named),
    tools: tools.map((tool) => tool.name),
  });

  const compactionSettings = settingsManager.getCompactionSettings.bind(settingsManager);
  settingsManager.getCompactionSettings = (forModel) => {
    const settings = compactionSettings(forModel);
    return {
      ...settings,
      // Reckoned only for a compaction: the library asks for the settings after every reply.
      get keepRecentTokens() {
        return Math.round(settings.keepRecentTokens / tokenDensity(pi, session.messages.map(schemas.whole)));
      },
    };
  };

  keepCutReplies(session);

  const { agent } = session;
  const { streamFunction, beforeToolCall, finishTurn } = agent;
  const ask: typeof streamFunction = async (asked, context, options) => {
    const stream = await streamFunction(asked, context, { ...options, ...connection.requestOptions });
    void stream.result().then(({ usage, stopReason }) => {
      const isWhole = stopReason !== "error" && stopReason !== "aborted";
      request.allowance.spend(tokensOf([usage]), { isWhole });
    });
    return stream;
  };
  agent.streamFunction = async (asked, context, options) => {
    const whole = { ...context, messages: context.messages.map(schemas.whole) };
    const summarize = summaryInParts(whole, contextWindow);
    if (!summarize) return ask(asked, whole, options);
    const summary = summarize(async (part) => {
      const reply = await (await ask(asked, part, options)).result();
      if (reply.errorMessage) tellFailure(reply, connection.explain(reply.errorMessage));
      return reply;
    });
    // Of a summary the library takes only the result.
    return { result: () => summary } as Awaited<ReturnType<typeof ask>>;
  };
  // The library's own serves extensions, and for their sake copies the whole history before every request.
  const fitBudget = createContextBudget({
    transcode: createImageTranscoder(pi),
    persist: createToolResultPersist(path.join(request.stateDirectories.session, "tool-results")),
  });
  agent.transformContext = (messages) => fitBudget(withBrokenReplies(messages));
  // Before anybody decides whether the turn goes on: what waits to be read would bring about another request.
  agent.finishTurn = async (turn, signal) => {
    const decision = await finishTurn?.(turn, signal);
    const content = turn.toolResults.length > 0 && request.takeInstructions?.();
    // Not as the user's words: a compaction would take them for the beginning of a task.
    if (content)
      agent.steer({ role: "custom", customType: "instructions", content, display: false, timestamp: Date.now() });
    return decision || undefined;
  };
  agent.beforeToolCall = async (call, signal) => {
    const batch = call.assistantMessage.content.flatMap((block) => (block.type === "toolCall" ? [block.name] : []));
    const reason = batchObjection(call.toolCall.name, batch);
    return reason ? { block: true, reason } : beforeToolCall?.(call, signal);
  };
  return session;
}

/**
 * The library would ask anew for a reply that a service has cut off before the model's own limit, and for that takes it out
 * of the conversation for good, also when nothing follows. The person has read it, and says "go on".
 */
function keepCutReplies(session: AgentSession): void {
  type Check = (reply: AssistantMessage, ...others: unknown[]) => Promise<boolean>;
  const checkCompaction = (session["_checkCompaction"] as Check).bind(session);
  session["_checkCompaction"] = (reply: AssistantMessage, ...others: unknown[]) => {
    const isCut = reply.stopReason === "length" && reply.content.length > 0;
    return checkCompaction(isCut ? { ...reply, stopReason: "stop" } : reply, ...others);
  };
}

/** What the library builds a runtime from, and does not export. */
let runtimeParts: { Credentials: new (store: unknown) => unknown; config: unknown } | undefined;

/**
 * The library knows forty providers with thousands of models. With each session it would make and list them several times over,
 * and look through the person's environment and files for logins to them, though none of them is ever asked. So it does that
 * once, and each session has a runtime that knows only its own.
 */
async function createModelRuntime(pi: PiLibrary): Promise<ModelRuntime> {
  if (!runtimeParts) {
    const first = await pi.ModelRuntime.create({
      credentials: new pi.InMemoryCredentialStore(),
      modelsPath: null,
      allowModelNetwork: false,
      refreshOnCreate: false,
    });
    const Credentials = first["credentials"].constructor as new (store: unknown) => unknown;
    runtimeParts = { Credentials, config: first["config"] };
  }
  const { Credentials, config } = runtimeParts;
  const Runtime = pi.ModelRuntime as unknown as new (...parts: unknown[]) => ModelRuntime;
  const credentials = new Credentials(new pi.InMemoryCredentialStore());
  const [modelsPath, modelsStore, providers, asksNetwork] = [undefined, undefined, [], false];
  return new Runtime(credentials, config, modelsPath, modelsStore, providers, asksNetwork);
}

/** The library's own loader would run whatever lies in the folder's .pi/extensions. */
function resourcesOf(pi: PiLibrary, systemPrompt: string): ResourceLoader {
  const extensions = { extensions: [], errors: [], runtime: pi.createExtensionRuntime() };
  return {
    getExtensions: () => extensions,
    getSkills: () => ({ skills: [], diagnostics: [] }),
    getPrompts: () => ({ prompts: [], diagnostics: [] }),
    getThemes: () => ({ themes: [], diagnostics: [] }),
    getAgentsFiles: () => ({ agentsFiles: [] }),
    getSystemPrompt: () => systemPrompt,
    getSystemPromptSource: () => undefined,
    getAppendSystemPrompt: () => [],
    getAppendSystemPromptSources: () => [],
    extendResources() {},
    async reload() {},
  };
}
