/*
 * Photographs how the app deals with project folders: without one, while creating one, after one
 * has vanished from the disk, and while exploring a side question.
 */
import { renameSync } from "node:fs";
import { dirname, join } from "node:path";
import type { Page } from "playwright-core";
import { askAgent } from "../frame/agent";
import type { Screen } from "./screen";

/**
 * Takes the last match, which after several answers is the button of the newest one.
 */
const press = (page: Page, name: string) => page.getByRole("button", { name, exact: true }).last().click();

export const projectScreens: Screen[] = [
  {
    name: "project-invitation",
    agent: {},
    show: (page) => page.getByRole("button", { name: "打开文件夹…" }).waitFor(),
  },
  { name: "project-new", agent: {}, show: (page) => press(page, "新建项目") },
  {
    name: "project-away",
    agent: { project: true },
    // The project folder lies beside the app's root. It is renamed after the first answer, so a
    // conversation already belongs to it, and the reload makes the app look for it again.
    async show(page, riziro) {
      const folder = join(dirname(riziro.root), "project");
      await askAgent(page, "先看看这个项目是做什么的");
      renameSync(folder, `${folder}-moved`);
      await page.reload();
      await page.getByText("找不到项目文件夹").waitFor();
    },
  },
  {
    name: "project-exploration",
    agent: { project: true, settings: { handoffSuggestTurnCount: 2 } },
    // The threshold in the settings is two turns, so the second question brings up the suggestion
    // to continue in a new session.
    async show(page) {
      await askAgent(page, "总价该在哪里计算");
      await askAgent(page, "如果放在服务端呢");
      await page.getByText("建议开个新会话继续").waitFor();
      await press(page, "从此处探索");
      await page.getByRole("button", { name: "把探索结论带回主线" }).waitFor();
    },
  },
];
