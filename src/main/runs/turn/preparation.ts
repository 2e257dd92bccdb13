/** Gathers what a runtime needs for a turn, the same for both runtimes. */
import { disabledToolNames } from "@riziro/shared/presets";
import type { AgentQueryRequest } from "@riziro/agent-core/contract";
import type { TurnPrompts } from "../../agent-setup";
import type { RunGuard } from "../../approvals";
import { resolveChannelRunCredentials } from "../credentials";
import type { RunsPorts } from "../ports";
import { withTaskOrigin } from "../request/task-context";
import type { RunContext } from "./admission";
import { AgentRuntimeError } from "./failure";

/**
 * The omitted fields belong to a single attempt: its prompt, what it resumes, its abort signal and
 * its callbacks.
 */
export interface PreparedProviderQuery {
  /** What all attempts of the turn have in common. */
  query: Omit<AgentQueryRequest, "prompt" | "resume" | "abortSignal" | `on${string}`>;
  /**
   * Also handed to the queued input once a query exists, which builds later messages of the same
   * turn from them.
   */
  prompts: TurnPrompts;
}

/**
 * Works strictly in sequence, since each step feeds the next: credentials give the proxy for the
 * environment, the environment gives the shell path for the prompts, and the prompts give the
 * tools for the query. A rejection here comes before the turn has started, so the user's message
 * isn't stored yet.
 */
export async function prepareProviderQuery(
  ports: RunsPorts,
  { request, context, session, runtime, channel, policy, folders }: RunContext,
  { guard, processes }: { guard: RunGuard } & Pick<AgentQueryRequest, "processes">,
): Promise<PreparedProviderQuery> {
  // Unusable credentials become a typed error, which the turn shows with this title and action
  // instead of describing it as a raw failure.
  const resolved = await resolveChannelRunCredentials(ports.channels, channel, runtime);
  if (!resolved.ok) {
    throw new AgentRuntimeError({
      code: resolved.code,
      title: "无法读取 API Key",
      message: `请在设置中为渠道「${channel.name}」重新填写 API Key`,
      actions: [{ key: "s", label: "设置", action: "settings" }],
      canRetry: false,
    });
  }

  const { cwd, workspace, workspaceStorage, plansDir, stateDirectories } = folders;
  const { credentials } = resolved;
  const executionEnv = await ports.executionEnv({
    sessionId: session.id,
    cwd,
    runtime,
    proxyUrl: credentials.proxyUrl,
  });
  // The session's directories come first and exact duplicates fall out: `/a`, `/b` with `/b`, `/c`
  // gives `/a`, `/b`, `/c`. Two spellings of one path both stay.
  const additionalDirectories = [
    ...new Set([...(session.attachedDirectories ?? []), ...(request.additionalDirectories ?? [])]),
  ];
  const prompts = await ports.prompts.forTurn({
    session,
    workspace: { name: workspace.name, storage: workspaceStorage },
    runtime,
    policy,
    initiator: request.initiator ?? "external",
    cwd,
    planDirectory: plansDir,
    additionalDirectories,
    shellPath: executionEnv.shellPath,
    message: withTaskOrigin(request.internalPrompt ?? request.userMessage, context),
    messageUuid: request.uuid,
    mentionedSessionIds: request.mentionedSessionIds,
  });

  // The reasoning level is the first one set, from the session down to the policy and then the
  // default. The `context1m` flag stays undefined when the channel doesn't list the model.
  return {
    prompts,
    query: {
      sessionId: session.id,
      model: request.modelId,
      context1m: channel.models.find(({ id }) => id === request.modelId)?.context1m,
      credentials,
      reasoningLevel: session.agentEffort ?? session.openAIThinkingLevel ?? policy.effort ?? ports.defaultEffort(),
      limits: ports.limits(),
      cwd,
      additionalDirectories,
      executionEnv,
      processes,
      stateDirectories,
      promptsFor: prompts.promptsFor,
      tools: prompts.tools,
      disallowedTools: disabledToolNames(policy),
      canUseTool: guard.canUseTool,
      permissionMode: guard.permissionMode,
    },
  };
}
