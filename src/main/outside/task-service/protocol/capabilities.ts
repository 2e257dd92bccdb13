/** What a caller may do: what it was granted, as far as node, task and trust allow it. */
import { ProtocolError } from "./protocol-error";

/** In the order in which a node names them. Those that are "internal-only" stay with Riziro itself. */
const TIERS = {
  "agent.execute": "internal-only",
  "task.submit": "external-ready",
  "task.read": "external-ready",
  "task.cancel": "external-ready",
  "task.delegate": "requires-explicit-grant",
  "task.approve": "requires-explicit-grant",
  "workspace.read": "external-ready",
  "workspace.write": "requires-explicit-grant",
  "shell.run": "internal-only",
  "test.run": "internal-only",
  "runtime.inspect": "external-ready",
  "runtime.health": "external-ready",
  "runtime.logs": "external-ready",
  "runtime.run_smoke_test": "requires-explicit-grant",
  "runtime.collect_artifacts": "external-ready",
  "runtime.restart": "requires-explicit-grant",
  "artifact.read": "external-ready",
  "artifact.create": "internal-only",
  "external.publish": "requires-explicit-grant",
} as const;

export type Capability = keyof typeof TIERS;
export const CAPABILITIES = Object.keys(TIERS) as Capability[];
/** Only the person gives it, to each program by itself. */
export const WRITING: Capability = "workspace.write";
/** What a program needs to hand in tasks, and to follow, cancel and read them. */
export const CLIENT_CAPABILITIES: readonly Capability[] = ["task.submit", "task.read", "task.cancel", "artifact.read"];

/** The lowest first. */
const TRUST_LEVELS = ["untrusted-local", "paired-local-agent", "same-instance", "same-session"] as const;
type TrustLevel = (typeof TRUST_LEVELS)[number];
const isAtLeast = (trust: TrustLevel, least: TrustLevel) => TRUST_LEVELS.indexOf(trust) >= TRUST_LEVELS.indexOf(least);

/** Who has proven to be it. */
export interface Caller {
  agentId: string;
  /** A name can be another program's later on. */
  pairingId: string;
  trust: TrustLevel;
  grants: readonly string[];
}

interface CapabilityContext {
  callerGrants: readonly string[];
  callerTrust: TrustLevel;
  nodeCapabilities: readonly string[];
  /** An empty list allows nothing. */
  policyAllowedCapabilities?: readonly string[] | undefined;
}

function resolveEffectiveCapabilities(context: CapabilityContext): Set<string> {
  const { callerGrants, callerTrust, nodeCapabilities, policyAllowedCapabilities } = context;
  const isInternal = (name: string) => TIERS[name as Capability] === "internal-only";
  return new Set(
    callerGrants.filter(
      (name) =>
        nodeCapabilities.includes(name) &&
        (policyAllowedCapabilities?.includes(name) ?? true) &&
        (!isInternal(name) || isAtLeast(callerTrust, "same-instance")),
    ),
  );
}

const WRITING_ADVICE =
  "；只读取工作区的任务请使用 workspaceMode “read-shared”，要修改文件请先在 Riziro 的设置里允许这个程序";

export function assertCapability(context: CapabilityContext, capability: Capability): void {
  if (resolveEffectiveCapabilities(context).has(capability)) return;
  const advice = capability === WRITING ? WRITING_ADVICE : "";
  throw new ProtocolError("CAPABILITY_DENIED", `没有权限 ${capability}${advice}`);
}
