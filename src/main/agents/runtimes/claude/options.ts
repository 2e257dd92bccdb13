import type { EffortLevel, HookCallback, Options } from "@anthropic-ai/claude-agent-sdk/core";
import type { AgentQueryRequest } from "@riziro/agent-core/contract";
import {
  isEffortLevel,
  resolveAnthropicThinkingPolicy,
  resolveReasoningProfile,
  USUAL_EFFORT,
} from "@riziro/shared/reasoning";
import { programEnvironment } from "./environment";
import type { KeyRelay } from "./key-relay";
import type { ClaudeLibrary } from "./library";
import { createPermissionCheck } from "./permission";
import { nameEncodedEditor } from "./texts";
import { refuseInventedSearch, toolOptions } from "./tools";

const SETTINGS: Options["settings"] = {
  // The program would ask its maker about every address first.
  skipWebFetchPreflight: true,
  autoMemoryEnabled: false,
  // Other programs of its kind on this machine could speak into the turn.
  crossSessionInbound: "refuse",
  // Otherwise it runs git in the folder unasked, and signs the person's commits with its own name.
  includeGitInstructions: false,
  attribution: { commit: "", pr: "" },
  disableBundledSkills: true,
  // With the library's own share of the context, from some thirty Skills on the model sees only the names.
  skillListingBudgetFraction: 0.05,
  // Otherwise a line of a SKILL.md runs as a command as soon as the Skill is read, and nobody is asked.
  disableSkillShellExecution: true,
  // A session's record goes when the session is deleted, not after a month.
  cleanupPeriodDays: 36_500,
};

export function queryOptions(
  library: ClaudeLibrary,
  request: AgentQueryRequest,
  relay: KeyRelay,
  stopped: AbortSignal,
  makeLegible: HookCallback,
): Options {
  const tools = toolOptions(library, request, stopped);
  const { systemPrompt } = request.promptsFor(tools.names);
  const { env: reasoningEnv, ...reasoning } = reasoningOptions(request);
  return {
    model: request.model,
    cwd: request.cwd,
    additionalDirectories: [...request.additionalDirectories],
    env: { ...programEnvironment(request, relay.url), ...reasoningEnv },
    resume: request.resume?.runtimeSessionId,
    includePartialMessages: true,
    // Who says something urgent to the agent does not mean its sub-agents, which can be stopped one by one.
    perTaskStopAffordance: true,
    // Without `snapshot: false` a session keeps the prompt of its first turn, whatever mode or preset it has since.
    systemPrompt:
      typeof systemPrompt === "string"
        ? { type: "custom", prompt: systemPrompt, snapshot: false }
        : { type: "preset", preset: "claude_code", append: systemPrompt.append, snapshot: false },
    // With any source, a folder's own settings run programs and say where requests go.
    settingSources: [],
    settings: SETTINGS,
    settingsDelivery: "initialize",
    // Otherwise "@/some/path" in a prompt reads that file unasked. But only so is "/compact" a command.
    verbatimPrompts: request.prompt.trim() !== "/compact",
    ...tools.options,
    ...skillOptions(request),
    ...permissionOptions(request, stopped, makeLegible),
    ...reasoning,
  };
}

/** The library's modes each let some calls pass unasked. It stays in one, and asks the host about every call. */
function permissionOptions(request: AgentQueryRequest, stopped: AbortSignal, makeLegible: HookCallback): Options {
  const { takeInstructions, allowance } = request;
  const permission = createPermissionCheck(request, stopped);
  const instruct: HookCallback = async (event) => {
    if (event.hook_event_name !== "PostToolBatch") return {};
    permission.forget(event.tool_calls.map((call) => call.tool_use_id));
    const limit = allowance.reachedLimit();
    if (limit) return { continue: false, stopReason: limit.errors[0] };
    const additionalContext = takeInstructions?.(event.agent_id);
    return additionalContext ? { hookSpecificOutput: { hookEventName: "PostToolBatch", additionalContext } } : {};
  };
  return {
    permissionMode: "default",
    hooks: {
      PreToolUse: [{ hooks: [permission.beforeCall], onFailure: "block" }],
      PostToolUse: [
        { matcher: "WebSearch", hooks: [refuseInventedSearch] },
        { matcher: "Read|Grep", hooks: [makeLegible] },
      ],
      PostToolUseFailure: [{ matcher: "Edit|Write", hooks: [nameEncodedEditor] }],
      PostToolBatch: [{ hooks: [instruct] }],
    },
    canUseTool: permission.canUseTool,
  };
}

function skillOptions({ skills }: AgentQueryRequest): Options {
  if (!skills) return { skills: [] };
  return {
    skills: [...skills.slugs],
    plugins: [{ type: "local", path: skills.pluginPath, skipMcpDiscovery: true }],
  };
}

function reasoningOptions({ model, reasoningLevel, credentials }: AgentQueryRequest): Options {
  const wish = isEffortLevel(reasoningLevel) ? reasoningLevel : USUAL_EFFORT;
  const level = resolveReasoningProfile({ modelId: model, transport: "anthropic-messages" })?.normalize(wish) ?? wish;
  if (level === "off") {
    const thinking = { type: "disabled" } as const;
    // The library only leaves the field out, and some models think unless they are told not to.
    const mustSay = resolveAnthropicThinkingPolicy(credentials.provider, model).disableStrategy === "explicit-disabled";
    return { thinking, ...(mustSay && { env: { CLAUDE_CODE_EXTRA_BODY: JSON.stringify({ thinking }) } }) };
  }
  return { effort: (level === "minimal" ? "low" : level) satisfies EffortLevel };
}
