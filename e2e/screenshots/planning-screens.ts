import type { DesktopApi } from "@riziro/shared/messages";
import type { Page } from "playwright-core";
import type { Screen } from "./screen";

/** A busy week around today, and what is to be done in it. */
const fill = (page: Page) =>
  page.evaluate(async () => {
    // The function passed to evaluate is serialised and runs in the page. It can't use anything
    // from this module, so the API is fetched anew in each of these functions.
    const { desktopAPI } = window as unknown as { desktopAPI: DesktopApi };
    const at = (day: number, hour: number, minute = 0) => {
      const date = new Date();
      // Local time, with the day given relative to today. The Date constructor carries days over
      // the end of a month: on 30 April, at(1, 9) is 9:00 on 1 May.
      return new Date(date.getFullYear(), date.getMonth(), date.getDate() + day, hour, minute).getTime();
    };
    const work = await desktopAPI.createPlanningGroup({ scope: "todo", name: "官网改版" });
    await desktopAPI.createPlanningGroup({ scope: "todo", name: "一个名字长到在左侧列表里放不下的分组" });
    const meetings = await desktopAPI.createPlanningGroup({ scope: "calendar", name: "会议", color: "#0f766e" });
    const urgent = await desktopAPI.createPlanningTag({ name: "客户" });
    // One overdue, one for today, one for tomorrow with a title too long for its row, and one
    // without a date.
    const todos = [
      { title: "把合同发给王芳", dueAt: at(-1, 0), priority: "high" as const, tagIds: [urgent.id] },
      { title: "核对首页文案", dueAt: at(0, 0), groupId: work.id },
      { title: "准备周五的评审：整理三家供应商的报价、交付时间和售后条款，并写成一页对比", dueAt: at(1, 15, 30) },
      { title: "读完《设计中的设计》", priority: "low" as const },
    ];
    for (const todo of todos) await desktopAPI.createTodo(todo);
    const done = await desktopAPI.createTodo({ title: "订会议室", notes: "三楼，能投影" });
    await desktopAPI.updateTodo({ id: done.id, status: "completed" });
    // Covers the awkward cases of a calendar: the review and the talk with the designer overlap
    // from 11:00 to 11:30, the trip spans several days, and the release runs across midnight from
    // 22:00 to 2:00.
    const events = [
      { title: "产品评审", startAt: at(0, 10), endAt: at(0, 11, 30), groupId: meetings.id, notes: "三楼会议室" },
      { title: "与设计师对稿", startAt: at(0, 11), endAt: at(0, 12) },
      { title: "站会", startAt: at(1, 9, 30), endAt: at(1, 9, 45), groupId: meetings.id },
      { title: "出差：杭州", startAt: at(1, 0), endAt: at(4, 0), allDay: true },
      { title: "夜里发布新版本", startAt: at(2, 22), endAt: at(3, 2) },
    ];
    for (const event of events) await desktopAPI.createCalendarEvent(event);
  });

const fillAutomations = (page: Page) =>
  page.evaluate(async () => {
    const { desktopAPI } = window as unknown as { desktopAPI: DesktopApi };
    const [workspace] = await desktopAPI.listAgentWorkspaces();
    const [channel] = await desktopAPI.listChannels();
    // The first workspace, channel and model will do. Without an agent in the screen's options one
    // of them may be missing, and the access to its id would throw.
    const place = { workspaceId: workspace!.id, channelId: channel!.id, modelId: channel!.models[0]!.id };
    const weekdays = [1, 2, 3, 4, 5];
    const tasks = [
      {
        name: "汇总新文件",
        prompt: "汇总 reports 里今天新增的文件，写成一页摘要。",
        scheduleType: "weekly" as const,
        dayOfWeek: weekdays,
      },
      {
        name: "检查官网",
        prompt: "打开官网首页，确认能访问。",
        scheduleType: "interval" as const,
        intervalMinutes: 90,
      },
      { name: "月底对账", prompt: "核对本月的账单", scheduleType: "monthly" as const, dayOfMonth: [31], active: false },
    ];
    // The times come first in the object, so a task could override them; none does, and all three
    // get 09:00 and 18:00. The place comes last and wins.
    for (const task of tasks) await desktopAPI.createAutomation({ timeOfDay: ["09:00", "18:00"], ...task, ...place });
  });

/**
 * Names match as substrings, so a name ending in a comma finds a button whose label goes on after
 * it. The first match is taken.
 */
const open = (page: Page, name: string) => page.getByRole("button", { name }).first().click();

export const planningScreens: Screen[] = [
  {
    name: "planning-todos",
    async show(page) {
      await fill(page);
      await open(page, "Todo，");
      await page.getByText("把合同发给王芳").waitFor();
    },
  },
  {
    name: "planning-todo-details",
    async show(page) {
      await fill(page);
      await open(page, "Todo，");
      await page.getByText("准备周五的评审").click();
      await page.getByText("Todo 详情").waitFor();
    },
  },
  { name: "planning-empty", show: (page) => open(page, "Todo，") },
  {
    name: "planning-month",
    async show(page) {
      await fill(page);
      await open(page, "日程，");
      await page.getByText("产品评审").waitFor();
    },
  },
  {
    name: "planning-week",
    async show(page) {
      await fill(page);
      await open(page, "日程，");
      // Exact, because 周 is also part of longer names.
      await page.getByRole("button", { name: "周", exact: true }).click();
      await page.getByText("产品评审").waitFor();
    },
  },
  {
    name: "planning-event",
    async show(page) {
      await fill(page);
      await open(page, "日程，");
      await page.getByText("产品评审").click();
      await page.getByText("日程详情").waitFor();
    },
  },
  {
    name: "planning-automations",
    agent: {},
    async show(page) {
      await fillAutomations(page);
      await open(page, "定时任务，");
      await page.getByText("汇总新文件").waitFor();
    },
  },
  {
    name: "planning-automation-editor",
    agent: {},
    async show(page) {
      await fillAutomations(page);
      await open(page, "定时任务，");
      await page.getByText("汇总新文件").click();
      await page.getByText("运行记录").waitFor();
    },
  },
  {
    name: "planning-automation-days",
    agent: {},
    // Needs both sets of data, as the calendar shows the automations among the events. A repeating
    // task appears on many days, hence the first match.
    async show(page) {
      await fill(page);
      await fillAutomations(page);
      await open(page, "日程，");
      await page.getByText("汇总新文件").first().waitFor();
    },
  },
  {
    name: "planning-reminders",
    async show(page) {
      await page.evaluate(async () => {
        const { desktopAPI } = window as unknown as { desktopAPI: DesktopApi };
        const reminders = [{ triggerAt: Date.now() - 1000 }];
        for (const title of ["给客户回电话", "交周报", "倒垃圾"]) await desktopAPI.createTodo({ title, reminders });
        await desktopAPI.createCalendarEvent({ title: "产品评审", startAt: Date.now(), reminders });
      });
      await page.getByText("另有 1 条待处理提醒").waitFor();
    },
  },
];
