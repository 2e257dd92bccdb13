import { join } from "node:path";
import { seedDefaultSkills } from "@riziro/session-store/skills";
import { createPresets } from "../agent-setup/presets";
import type { Sessions } from "../sessions";
import type { Base } from "./base";

export type AgentSetupArea = ReturnType<typeof wireAgentSetup>;

/** What shapes an agent before it runs. */
export function wireAgentSetup(base: Base, sessions: Sessions) {
  const { layout, core, scopedMessages, catalogChanged, builtDirectory } = base;
  const presets = createPresets({
    globalPresetsPath: layout.agentPresetsPath,
    sessions,
    isOwnedByCore: core.ownsBusinessData,
    presetsChanged: () => catalogChanged("presets"),
  });
  presets.registerHandlers(scopedMessages);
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
