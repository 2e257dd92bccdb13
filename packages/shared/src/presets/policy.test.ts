/*
 * Checks how a preset and the options of a run become a policy, and what that policy then takes
 * away. The cases on permissions, sub-agents and tools go through `policyOf`, which fills in a
 * minimal preset around the fields under test. The first two tests read the tool tables and the
 * built-in presets directly, with no policy in between.
 */
import { expect, test } from "vitest";
import type { PermissionMode } from "../permissions";
import {
  BUILTIN_AGENT_PRESETS,
  buildAgentPresetPolicy,
  isMcpServerAllowed,
  isToolDisabled,
  type AgentPreset,
  type PresetPolicyOptions,
  type PresetReference,
} from ".";
import { labelOfOwnTool, PRESET_TOOLS, TOOL_GROUP_IDS, TOOL_GROUPS } from "../product-tools";

const reference: PresetReference = { presetId: "x", presetScope: "user-global" };
const policyOf = (preset: Partial<AgentPreset>, options?: PresetPolicyOptions) =>
  buildAgentPresetPolicy({ id: "x", name: "x", description: "", ...preset }, reference, options);

test("every tool belongs to one group, and the built-in presets speak of tools that exist", () => {
  // A name listed twice would make the set smaller than the list.
  expect(new Set(PRESET_TOOLS.map(({ name }) => name)).size).toBe(PRESET_TOOLS.length);
  const [standard, code, minimal] = BUILTIN_AGENT_PRESETS;
  expect(standard?.disabledToolGroups).toBeUndefined();
  expect(minimal?.disabledToolGroups).toEqual(TOOL_GROUP_IDS);
  for (const name of code?.disabledTools ?? []) {
    expect(TOOL_GROUPS.find(({ id }) => id === "image")?.tools).toContainEqual(expect.objectContaining({ name }));
  }
});

test("only the product's own tools are called by their labels", () => {
  expect(labelOfOwnTool("mcp__planning__create_todo")).toBe("创建待办");
  expect(labelOfOwnTool("WebFetch")).toBe("抓取网页");
  expect(labelOfOwnTool("mcp__my-server__create_todo")).toBeUndefined();
});

test.each<
  [
    user: PermissionMode | undefined,
    preset: PermissionMode | undefined,
    imposed: PermissionMode | undefined,
    PermissionMode,
  ]
>([
  ["bypassPermissions", "plan", undefined, "bypassPermissions"],
  [undefined, "plan", "bypassPermissions", "plan"],
  ["bypassPermissions", undefined, "auto", "auto"],
  ["plan", undefined, "auto", "plan"],
  [undefined, undefined, "auto", "auto"],
  [undefined, undefined, undefined, "bypassPermissions"],
])("user %s, preset %s, imposed %s: %s", (userPermissionMode, permissionMode, imposed, result) => {
  // The user's mode replaces the preset's before the imposed one is compared. So
  // "bypassPermissions" beats a preset's "plan", yet an imposed "auto" tightens it, while a user's
  // "plan" is already stricter and stays.
  expect(policyOf({ permissionMode }, { userPermissionMode, permissionMode: imposed }).permissionMode).toBe(result);
});

test("a preset without sub-agents switches the group off, with its section of the prompt", () => {
  expect(policyOf({ allowSubagents: true })).toMatchObject({ disabledToolGroups: [], suppressPromptSections: [] });
  expect(policyOf({ allowSubagents: false })).toMatchObject({
    allowSubagents: false,
    disabledToolGroups: ["collaboration"],
    suppressPromptSections: ["subagents"],
  });
});

test("the policy takes away the product's tools by their short names, and never the user's own of the same name", () => {
  const policy = policyOf({
    disabledToolGroups: ["browser", "memory"],
    disabledTools: ["send_local_image", "mcp__github__merge"],
    mcpServerNames: ["github"],
  });
  // The user's own `mcp__github__merge` matches by its whole name; the other three fall to the
  // browser and memory groups.
  const disabled = ["BrowserClick", "mcp__memory-archive__search_memory", "search_memory", "mcp__github__merge"];
  for (const name of [...disabled, "mcp__agent-image-output__send_local_image"]) {
    expect(isToolDisabled(policy, name), name).toBe(true);
  }
  // The last two end like disabled tools but sit on the user's servers, so the short name must not
  // reach them.
  for (const name of ["Read", "WebSearch", "mcp__notes__search_memory", "mcp__github__send_local_image"]) {
    expect(isToolDisabled(policy, name), name).toBe(false);
  }
  expect([isMcpServerAllowed(policy, "github"), isMcpServerAllowed(policy, "notes")]).toEqual([true, false]);
  // Without a list there is no restriction, unlike the list above that names only github.
  expect(isMcpServerAllowed(policyOf({}), "notes")).toBe(true);
});
