/**
 * The engines that run a session's turns: what each is, and what it can. Whoever treats them differently asks for an
 * ability here, and never for a name. How each works is the affair of its adapter, in the host's table of the same ids.
 */
import type { WireProtocol } from "../protocols";

interface RuntimeTraits {
  /** For people. */
  readonly name: string;
  /** Tells whoever chooses one which channels it suits. */
  readonly purpose: string;

  /** How it can ask models. */
  readonly protocols: readonly WireProtocol[];
  /** Channels from before each said which engines it serves are used only if the person has once chosen them for it. */
  readonly needsChosenChannel?: true;
  /** New sessions first look for a channel that speaks a protocol of this family in Chat. */
  readonly prefersFamily?: string;
  /** The runtime encodes each model's own levels of effort. With any other the usual ones are offered. */
  readonly knowsModelEfforts?: true;

  /** Each turn is a program with hundreds of megabytes, so few run at once. What it does for "/compact" is its own affair. */
  readonly isProgram?: true;
  /** Without a shell for its commands it cannot even begin. */
  readonly needsShell?: true;
  /**
   * The runtime can be told things for one turn alone: guidance that the message calls for, and where the work stands.
   */
  readonly takesTaskPrompt?: true;
  /** The runtime offers Skills by itself, from a folder. For the others they are in the prompt. */
  readonly offersSkills?: true;
  /** The runtime brings a tool that reads pages of the web. */
  readonly readsWebPages?: true;
  /** A folder's CLAUDE.md was written for it, also where there is an AGENTS.md. */
  readonly readsClaudeInstructions?: true;
  /** Prompts name a tool with its server in front. */
  readonly namesServersOfTools?: true;

  /** What it remembers of a session lies in that session's folder, and travels with a project. */
  readonly keepsMemoryWithSession?: true;
  /** A session can branch off at each reply: with another model, and as an exploration. */
  readonly canBranch?: true;
}

const traits = {
  claude: {
    name: "Claude",
    purpose: "适用于 Anthropic 协议的渠道",
    protocols: ["anthropic-messages"],
    needsChosenChannel: true,
    isProgram: true,
    needsShell: true,
    offersSkills: true,
    readsWebPages: true,
    readsClaudeInstructions: true,
  },
  pi: {
    name: "Pi",
    purpose: "适用于各种协议的渠道",
    protocols: [
      "anthropic-messages",
      "openai-completions",
      "openai-responses",
      "google-generative-ai",
      "mistral-conversations",
    ],
    prefersFamily: "openai",
    knowsModelEfforts: true,
    takesTaskPrompt: true,
    namesServersOfTools: true,
    keepsMemoryWithSession: true,
    canBranch: true,
  },
} satisfies Record<string, RuntimeTraits>;

export type AgentRuntime = keyof typeof traits;

export const AGENT_RUNTIMES: Readonly<Record<AgentRuntime, RuntimeTraits>> = traits;
export const AGENT_RUNTIME_IDS = Object.keys(traits) as readonly AgentRuntime[];

/** For whoever names none, as records from before there was a choice. */
export const DEFAULT_AGENT_RUNTIME: AgentRuntime = "pi";
/** As people choose between them: the usual one first. */
export const RUNTIME_CHOICE: readonly AgentRuntime[] = [
  DEFAULT_AGENT_RUNTIME,
  ...AGENT_RUNTIME_IDS.filter((id) => id !== DEFAULT_AGENT_RUNTIME),
];

/** Any name that is not known means "claude". */
export function normalizeAgentRuntime(value: unknown): AgentRuntime {
  if (value === undefined || value === null || value === "") return DEFAULT_AGENT_RUNTIME;
  return AGENT_RUNTIME_IDS.find((id) => id === value) ?? "claude";
}

/** What the engine can that a record names. */
export const traitsOf = (runtime: unknown): RuntimeTraits => AGENT_RUNTIMES[normalizeAgentRuntime(runtime)];

/**
 * A runtime with one protocol speaks no other, and reaches each channel at its address for agents. Without one it goes
 * the way of Chat too.
 */
export function onlyProtocolOf(runtime: AgentRuntime): WireProtocol | undefined {
  const { protocols } = AGENT_RUNTIMES[runtime];
  return protocols.length === 1 ? protocols[0] : undefined;
}

export const agentRuntimeLabel = (runtime: AgentRuntime): string => AGENT_RUNTIMES[runtime].name;
