import type { AgentQueryRequest } from "@riziro/agent-core/contract";
import { withoutSecret } from "@riziro/agent-core/shell";
import type { Environment } from "@riziro/desktop/processes";
import {
  applyLongContextChoice,
  builtinContextWindow,
  builtinModelLimits,
  DEFAULT_CONTEXT_WINDOW,
  isOneMillionContextModel,
} from "@riziro/shared/models";
import { describeProvider } from "@riziro/shared/providers";

const MAX_RETRIES = 3;
const MAX_OUTPUT_TOKENS = 64_000;

/** These variables would send the program to another provider, or with somebody else's login. */
const NOT_INHERITED = /^(?:ANTHROPIC_|CLAUDE_|CLAUDECODE$)/i;

const ALWAYS = {
  CLAUDE_CODE_ENABLE_TASKS: "true",
  // Otherwise tools hide behind a search that other providers do not have.
  CLAUDE_CODE_DISABLE_EXPERIMENTAL_BETAS: "1",
  CLAUDE_CODE_DISABLE_NONESSENTIAL_TRAFFIC: "1",
  CLAUDE_CODE_MAX_RETRIES: String(MAX_RETRIES),
  // A broken stream would be asked for once more, unseen and outside that count.
  CLAUDE_CODE_DISABLE_NONSTREAMING_FALLBACK: "1",
  // The program would give up a reply that falls silent. The relay breaks that off sooner, and then the program asks
  // again.
  CLAUDE_STREAM_IDLE_TIMEOUT_MS: "1800000",
  // The program tells when its sub-agents in the background have ended too. All other background work is the host's.
  CLAUDE_CODE_EMIT_SESSION_STATE_EVENTS: "1",
  CLAUDE_CODE_DISABLE_MCP_TASK_BACKGROUND: "1",
  // The host puts a folder's instructions into the system prompt itself.
  CLAUDE_CODE_DISABLE_CLAUDE_MDS: "1",
};

/** What only this program is told of a provider. */
const OF_PROVIDER: Readonly<Record<string, Record<string, string>>> = {
  ollama: { CLAUDE_CODE_ENABLE_FINE_GRAINED_TOOL_STREAMING: "0" },
  minimax: { API_TIMEOUT_MS: "3000000" },
};

/** The whole environment of the runtime's program. The agent's commands could read it, so it holds no secret of ours. */
export function programEnvironment(
  request: AgentQueryRequest,
  relayUrl: string,
  hostEnv: Environment = process.env,
): Environment {
  const { executionEnv, credentials, stateDirectories } = request;
  const inherited = Object.entries(hostEnv).filter(([name]) => !NOT_INHERITED.test(name));
  const env = {
    ...withoutSecret(Object.fromEntries(inherited), credentials.apiKey),
    ...executionEnv.env,
  };
  const { NODE_OPTIONS = "", NO_PROXY, no_proxy } = env;
  const direct = [NO_PROXY ?? no_proxy, new URL(relayUrl).hostname].filter(Boolean).join(",");
  return {
    ...env,
    ...ALWAYS,
    ...OF_PROVIDER[credentials.provider],
    ...modelVariables(request),
    CLAUDE_CODE_MAX_OUTPUT_TOKENS: String(outputLimitOf(request)),
    ...shellVariables(executionEnv),
    ANTHROPIC_BASE_URL: relayUrl,
    NO_PROXY: direct,
    no_proxy: direct,
    CLAUDE_CONFIG_DIR: stateDirectories.runtime,
    NODE_OPTIONS: NODE_OPTIONS.includes("--max-old-space-size")
      ? NODE_OPTIONS
      : `${NODE_OPTIONS} --max-old-space-size=4096`.trim(),
  };
}

/** The program knows its own maker's models. It takes any other for one with a long window and with their siblings. */
function modelVariables(request: AgentQueryRequest): Environment {
  const { model, context1m, credentials } = request;
  if (describeProvider(credentials.provider)?.isClaude === "surely" && /^claude-/i.test(model)) {
    return context1m === false ? { CLAUDE_CODE_DISABLE_1M_CONTEXT: "1" } : {};
  }
  return {
    CLAUDE_CODE_MAX_CONTEXT_TOKENS: String(contextWindowOf(request)),
    ANTHROPIC_DEFAULT_HAIKU_MODEL: model,
    ANTHROPIC_DEFAULT_SONNET_MODEL: model,
    ANTHROPIC_DEFAULT_OPUS_MODEL: model,
  };
}

/** Providers refuse a request for more than the model can write, or than would fit into its window beside the question. */
function outputLimitOf(request: AgentQueryRequest): number {
  const { outputLimit = MAX_OUTPUT_TOKENS } = builtinModelLimits(request.model) ?? {};
  const window = contextWindowOf(request);
  return Math.min(
    MAX_OUTPUT_TOKENS,
    outputLimit,
    window < DEFAULT_CONTEXT_WINDOW ? Math.floor(window / 4) : MAX_OUTPUT_TOKENS,
  );
}

export function contextWindowOf({ model, context1m, credentials: { provider } }: AgentQueryRequest): number {
  return applyLongContextChoice(
    builtinContextWindow(model) ?? DEFAULT_CONTEXT_WINDOW,
    context1m ?? isOneMillionContextModel(model, provider),
  );
}

function shellVariables({ shellKind, shellPath }: AgentQueryRequest["executionEnv"]): Environment {
  if (shellKind === "wsl") return { CLAUDE_CODE_SHELL: "wsl", CLAUDE_BASH_NO_LOGIN: "1" };
  if (shellKind === "git-bash") return { CLAUDE_CODE_GIT_BASH_PATH: shellPath, CLAUDE_BASH_NO_LOGIN: "1" };
  // The host reads commands as bash does.
  return shellPath?.endsWith("/bash") ? { CLAUDE_CODE_SHELL: shellPath } : {};
}
