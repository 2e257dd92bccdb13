import type { wireAgentSetup } from "./agent-setup";
import type { wireAgents } from "./agents";
import type { Base } from "./base";
import type { wireChat } from "./chat";
import type { wireEnvironment } from "./environment";
import type { wireFiles } from "./files";
import type { wireServices } from "./services";
import type { wireSessions } from "./sessions";
import type { wireShell } from "./shell";

/** What every feature can build on. Each of these areas stands on those above it, and features add to them. */
export interface Areas extends Base {
  shell: ReturnType<typeof wireShell>;
  services: ReturnType<typeof wireServices>;
  environment: ReturnType<typeof wireEnvironment>;
  chat: ReturnType<typeof wireChat>;
  sessions: ReturnType<typeof wireSessions>;
  files: ReturnType<typeof wireFiles>;
  agentSetup: ReturnType<typeof wireAgentSetup>;
  runs: ReturnType<typeof wireAgents>["runs"];
  runtimeMemories: ReturnType<typeof wireAgents>["runtimeMemories"];
  conversations: ReturnType<typeof wireAgents>["conversations"];
  approvals: ReturnType<typeof wireAgents>["approvals"];
  contextUsage: ReturnType<typeof wireAgents>["contextUsage"];
  processes: ReturnType<typeof wireAgents>["processes"];
}

/** For the areas themselves: as much as there is by then. */
export type With<Name extends Exclude<keyof Areas, keyof Base>> = Base & Pick<Areas, Name>;
