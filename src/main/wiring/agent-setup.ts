import { join } from "node:path";
import { seedDefaultSkills } from "@riziro/session-store/skills";
import { registerMemoryHandlers } from "../agent-setup/memory";
import { createPresets } from "../agent-setup/presets";
import type { Base } from "./base";
import type { SessionsArea } from "./sessions";

export type AgentSetupArea = ReturnType<typeof wireAgentSetup>;

/** What shapes an agent before it runs. */
export function wireAgentSetup(base: Base, sessions: SessionsArea) {
  const { layout, core, scopedMessages, catalogChanged, builtDirectory } = base;
  const presets = createPresets({
    globalPresetsPath: layout.agentPresetsPath,
    sessions,
    isOwnedByCore: core.ownsBusinessData,
    presetsChanged: () => catalogChanged("presets"),
  });
  presets.registerHandlers(scopedMessages);
  registerMemoryHandlers(scopedMessages, (slug) => {
    const workspace = sessions.listWorkspaces().find((each) => each.slug === slug);
    if (!workspace) throw new Error(`Agent 工作区不存在: ${slug}`);
    return sessions.storageOf(workspace);
  });
  return {
    presets,
    seedDefaultSkills: () =>
      seedDefaultSkills({
        builtinDirectory: join(builtDirectory, "default-skills"),
        directory: layout.defaultSkillsDir,
        historyDirectory: layout.defaultSkillsHistoryDir,
      }),
  };
}
