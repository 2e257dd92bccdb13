import type { Screen } from "./screen";

/** The pages that take the place of the tabs. */
export const viewScreens: Screen[] = [
  {
    name: "agent-skills",
    agent: {},
    async show(page) {
      await page.getByRole("button", { name: /^Agent 技能/ }).click();
      await page.getByRole("heading", { name: "Agent 技能" }).waitFor();
    },
  },
];
