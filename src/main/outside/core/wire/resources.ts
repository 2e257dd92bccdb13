/** Servers of tools, Skills and presets. */
import { nameIsTaken } from "@riziro/shared/mcp-servers";
import type { PresetReference, ServedName, ShownMcpConfig, TextFileTree } from "@riziro/shared/messages";
import { callFor } from "./calls";
import type { Ask, WireForms } from "./form";
import { importSkillFolder } from "./skill-folder";

/**
 * Where a Core's operation expects a workspace first, null stands for the person's own presets,
 * and the page's arguments follow it. `saveServers` can be named here before its lines because
 * function declarations exist from the start.
 */
export const resourceForms = {
  "agent:get-capabilities": 1,
  "agent:get-mcp-config": 1,
  "agent:save-mcp-config": { answer: saveServers },
  "agent:list-global-mcp": 0,
  "agent:save-global-mcp": 2,
  "agent:delete-global-mcp": 1,
  "agent:list-workspace-global-mcp": 1,
  "agent:test-mcp-server": 3,
  "agent:restart-mcp-server": 2,
  "agent:get-mcp-connection-status": 0,
  "agent:list-presets": 2,
  /** None tells of them. */
  "agent:list-damaged-presets": { answer: async () => [] },
  "agent:get-preset-reference-report": 1,
  "agent:delete-global-preset": { operation: (reference) => ["deleteAgentPreset", [null, idOfGlobal(reference)]] },
  "agent:copy-preset-to-workspace": 3,
  "agent:list-global-presets": 0,
  "agent:create-global-preset": { operation: (input) => ["createAgentPreset", [null, input]] },
  "agent:promote-workspace-preset-to-global": 4,
  "agent:update-global-preset": { operation: (...changes) => ["updateAgentPreset", [null, ...changes]] },
  "agent:set-default-preset-reference": 2,
  "agent:set-default-preset": 2,
  "agent:enable-global-preset-in-workspace": 2,
  "agent:disable-global-preset-in-workspace": 2,
  "agent:rebind-and-disable-global-preset-scope": 3,
  "agent:set-workspace-preset-enabled": 3,
  "agent:get-default-preset": 1,
  "agent:create-preset": 2,
  "agent:copy-preset": 3,
  "agent:update-preset": 3,
  "agent:delete-preset": 2,
  "agent:get-other-workspace-presets": 1,
  "agent:import-preset-from-workspace": 3,
  "agent:export-presets": "here",
  "agent:import-presets": "here",
  "global-skill:list": 1,
  "global-skill:read": 1,
  "global-skill:read-card": 1,
  "global-skill:write-card": 2,
  "global-skill:save": 4,
  "global-skill:copy-to-user": 2,
  "global-skill:create-user": 5,
  "global-skill:copy-to-workspace": 2,
  "global-skill:delete-user": 2,
  "global-skill:get-delete-blockers": 1,
  "global-skill:set-enabled": 3,
  "skill-master:list-history": 1,
  "skill-master:read": 1,
  "skill-master:save": 3,
  "skill-master:rollback": 2,
  "agent:get-skills": { operation: (workspaceSlug) => ["getAllWorkspaceSkills", [workspaceSlug, true]] },
  "agent:create-skill": 5,
  "agent:promote-skill-to-global": 4,
  "agent:delete-skill": 2,
  "agent:toggle-skill": 4,
  "agent:get-other-workspace-skills": 1,
  "agent:import-skill-from-workspace": 3,
  "agent:import-skill-folder": { answer: importSkillFolder },
  "agent:update-skill-from-source": 2,
  "agent:read-skill-content": 2,
  "agent:write-skill-content": 3,
  "agent:read-skill-card": 2,
  "agent:write-skill-card": 3,
  "agent:resolve-skill-card-reminder": 2,
  "agent:list-skill-files": {
    /** Of the person's own Skills it gives the text alone. */
    answer: async (ask, ...skill) =>
      skill[0] ? ((await ask(callFor("resource", ["listSkillFiles", skill]))) as TextFileTree) : [],
  },
  "agent:read-skill-file": 3,
  "agent:write-skill-file": 4,
  "agent:create-skill-entry": 4,
  "agent:delete-skill-entry": 3,
  "agent:rename-skill-entry": 4,
} satisfies Partial<WireForms<ServedName>>;

/** A Core writes the configuration that it gets: that must be all of it, with what others have changed meanwhile. */
async function saveServers(
  ask: Ask,
  workspaceSlug: string,
  { servers }: ShownMcpConfig,
  seen?: ShownMcpConfig,
): Promise<void> {
  // Read just before writing, since the save replaces the whole configuration. Say the page saw
  // `a` and `b`, sends only `a`, and the Core has `a`, `b` and `c` by now. Then `c` is kept as
  // someone else's, `b` goes because the page saw it and left it out, and `c` and `a` are saved.
  const current = (await ask(callFor("resource", ["getWorkspaceMcpConfig", [workspaceSlug]]))) as ShownMcpConfig;
  // Without `seen` there is no telling what is new, so nothing counts as another's and the page's
  // servers replace all. `Object.hasOwn` keeps a server called "constructor" from being found on
  // the prototype.
  const isOthers = (name: string) => seen !== undefined && !Object.hasOwn(seen.servers, name);
  const others = Object.entries(current.servers).filter(([name]) => isOthers(name));
  // Two people may have added the same name meanwhile. This throws before anything is written, so
  // neither server replaces the other unnoticed.
  const taken = others.find(([name]) => Object.hasOwn(servers, name));
  if (taken) throw nameIsTaken(taken[0]);
  // No name can be in both parts after the check above, so the order of the spreads decides
  // nothing but the order of the entries.
  const config = { servers: { ...Object.fromEntries(others), ...servers } };
  await ask(callFor("resource", ["saveWorkspaceMcpConfig", [workspaceSlug, config]]));
}

/** A Core has one set of operations for presets of all scopes: the person's own have no workspace. */
function idOfGlobal(reference: PresetReference | undefined): string {
  // With the empty object, a missing reference fails the check below with its own message, not
  // with a TypeError.
  const { presetScope, presetId } = reference ?? {};
  // The Core's operation is the same for every scope, so a reference to a workspace's preset must
  // stop here: sent with null as its workspace, its id would be looked for among the person's own.
  // The text is checked while running, and a blank id is refused too.
  if (presetScope !== "user-global" || typeof presetId !== "string" || presetId.trim() === "") {
    throw new Error("只允许删除明确引用的用户全局预设");
  }
  // Trimming served the check alone; the id goes on exactly as given.
  return presetId;
}
