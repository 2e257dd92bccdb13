/*
 * Describes the pictures of full pages: the first start, the about page and the agent's skills.
 * None of them needs a service, so a screen is only its flags and a short series of clicks.
 */
import { openSettings } from "../frame/settings-dialog";
import type { Screen } from "./screen";

/** The pages that take the place of the tabs. */
export const viewScreens: Screen[] = [
  { name: "first-start", isNewcomer: true, show: async () => {} },
  {
    name: "first-start-tour",
    isNewcomer: true,
    show: (page) => page.getByRole("button", { name: "看看能做什么" }).click(),
  },
  {
    name: "first-conversation",
    isNewcomer: true,
    async show(page) {
      await page.getByRole("button", { name: "直接开始" }).click();
      await page.getByRole("button", { name: "下一步" }).click();
    },
  },
  {
    name: "settings-about",
    show: (page) => openSettings(page, "关于"),
  },
  {
    name: "agent-skills",
    agent: {},
    async show(page) {
      await page.getByRole("button", { name: /^Agent 技能/ }).click();
      // The button and the page carry the same words, so the wait asks for the heading, which
      // tells the page from the button.
      await page.getByRole("heading", { name: "Agent 技能" }).waitFor();
    },
  },
  {
    name: "agent-skill",
    agent: {},
    async show(page) {
      await page.getByRole("button", { name: /^Agent 技能/ }).click();
      await page.getByRole("button", { name: "Word 文档", exact: true }).click();
      await page.getByRole("button", { name: "复制到工作区修改" }).click();
      // The copy is made after the click. Its folder in the tree shows that the files have
      // arrived.
      await page.getByRole("treeitem", { name: "scripts" }).waitFor();
    },
  },
  {
    name: "agent-preset",
    agent: {},
    async show(page) {
      await page.getByRole("button", { name: /^Agent 技能/ }).click();
      // Matched by its beginning, so that text after the word, such as a count, does not matter.
      await page.getByRole("tab", { name: /^预设/ }).click();
      await page.getByRole("button", { name: "新建预设" }).click();
      // Exact, because a plain string would also match a tab whose name merely contains "工具".
      await page.getByRole("tab", { name: "工具", exact: true }).click();
    },
  },
];
