import { coreFamilies, missingCapability, type CoreService } from "@riziro/shared/core";
import { markSelection, type CoreTargets } from "./selection";

type Call = readonly [operation: string, args: readonly unknown[]];

/** A Core has one set of operations for presets of all scopes: the person's own have no workspace. */
const callsOfPages: Readonly<Record<string, (args: readonly unknown[]) => Call>> = {
  getAllWorkspaceSkills: (args) => ["getAllWorkspaceSkills", [...args, true]],
  createGlobalAgentPreset: (args) => ["createAgentPreset", [null, ...args]],
  updateGlobalAgentPreset: (args) => ["updateAgentPreset", [null, ...args]],
  deleteGlobalAgentPreset([reference]) {
    const { presetScope, presetId } = (reference ?? {}) as Record<string, unknown>;
    if (presetScope !== "user-global" || typeof presetId !== "string" || presetId.trim() === "") {
      throw new Error("只允许删除明确引用的用户全局预设");
    }
    return ["deleteAgentPreset", [null, presetId]];
  },
};

/** The one way to a Core that owns the data, for every request that it serves. Nothing falls back to the desktop. */
export async function askCore(
  targets: CoreTargets,
  { family, operation: asked = "", needs }: CoreService,
  given: readonly unknown[],
): Promise<unknown> {
  const { client } = targets.selection();
  const { carried, outOfReach, isHeardLate } = coreFamilies[family];
  if (!client || !carried) throw new Error(outOfReach);
  const [operation, args] = callsOfPages[asked]?.(given) ?? [asked, given];
  // What is asked for under another name is as old as that.
  const service: CoreService = { family, operation, ...(needs && operation === asked && { needs }) };
  const missing = missingCapability(client.capabilities, service);
  if (missing) throw new Error(carried.incapable(missing, operation));

  const isCurrent = markSelection(targets);
  const answer = await client.operate(family, operation, args);
  if (isHeardLate) return answer;
  if (!isCurrent()) throw new Error(carried.switched);
  if (missingCapability(client.capabilities, service)) throw new Error(carried.withdrawn);
  return answer;
}
