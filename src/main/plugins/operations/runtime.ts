/** Which presets, Skills, tools and services the agents of a workspace have. */
import { isPresetToolName } from "@riziro/shared/presets";
import type { RuntimeCapabilityReference } from "@riziro/shared/plugins";
import { z } from "zod";
import { change, id, references, runtime } from "./inputs";
import type { OperationFamily } from "./operation";
import { failedBecause, PluginHostError } from "./plugin-host-error";
import { numberOf, scopesOf } from "./workspace";

export interface RuntimePorts {
  capabilitiesOf(workspaceId: string): Promise<{ presets: string[]; skills: string[]; services: string[] }>;
  isSessionOf(sessionId: string, workspaceId: string): boolean;
}

/**
 * Shared by both operations. The session is optional, and `resolve` looks it up only when it is
 * given.
 */
const request = { workspaceId: id, sessionId: id.optional(), runtime, declaration: z.object({ references }) };

export function runtimeOperations({
  capabilitiesOf,
  isSessionOf,
}: RuntimePorts): OperationFamily<"runtime.capabilities.resolve" | "runtime.capabilities.inject"> {
  return {
    "runtime.capabilities.resolve": {
      permission: "runtime.capabilities.read",
      input: z.object(request),
      async run({ workspaceId, sessionId, runtime, declaration }, call) {
        scopesOf(call, workspaceId);
        if (sessionId && !isSessionOf(sessionId, workspaceId)) throw failedBecause("会话不存在");
        const { presets, skills, services } = await capabilitiesOf(workspaceId);
        // Tools are judged by their name alone, whatever the workspace. The other kinds must be in
        // the lists of this workspace.
        const isThere = ({ kind, id }: RuntimeCapabilityReference) =>
          kind === "tool"
            ? isPresetToolName(id)
            : { preset: presets, skill: skills, service: services }[kind].includes(id);
        // References that aren't there are dropped without an error: asked for the skills "a" and
        // "b" where the workspace has only "a", the answer lists "a". A plugin learns what is
        // absent by comparing this with its declaration.
        const found = declaration.references.filter(isThere);
        // Made from the workspace, the runtime and the found references in their declared order.
        // The session doesn't enter into it, nor do references that were dropped. The fingerprint
        // and the snapshot id are this same number in hexadecimal, so 255 would give "ff".
        const revision = numberOf(JSON.stringify([workspaceId, runtime, found]));
        const fingerprint = revision.toString(16);
        return {
          ...{ snapshotId: fingerprint, fingerprint, runtime, references: found, revision },
          ...{ effectiveFrom: "next_turn", outcome: "committed" },
        };
      },
    },
    // What an agent has is the person's to decide, in its preset.
    "runtime.capabilities.inject": {
      permission: "runtime.capabilities.inject",
      input: z.object({ ...request, ...change }),
      // Not async, unlike `resolve`: it throws straight away instead of returning a rejected
      // promise, and its caller must be ready for that.
      run({ workspaceId }, call) {
        scopesOf(call, workspaceId);
        throw new PluginHostError("PLUGIN_OPERATION_NOT_SUPPORTED", "runtime injection provider 尚未配置");
      },
    },
  };
}
