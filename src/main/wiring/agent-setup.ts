import { join } from "node:path";
import { seedDefaultSkills } from "@riziro/session-store/skills";
import type { Base } from "./base";

export type AgentSetupArea = ReturnType<typeof wireAgentSetup>;

/** What shapes an agent before it runs. */
export function wireAgentSetup({ layout, builtDirectory }: Base) {
  return {
    seedDefaultSkills: () =>
      seedDefaultSkills({
        builtinDirectory: join(builtDirectory, "default-skills"),
        directory: layout.defaultSkillsDir,
        historyDirectory: layout.defaultSkillsHistoryDir,
      }),
  };
}
