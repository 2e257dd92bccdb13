/*
 * Holds the content of the tour as data: texts and a demo for each page, shown in the order of the
 * array. Adding or moving an entry changes the page count and the progress bars without further
 * work.
 */
import type { ReactNode } from "react";
import { AgentDemo, ChatDemo, PlanningDemo, WorkspaceDemo } from "./demos";

interface TourPage {
  /**
   * Must be unique, since it tells React when a page is another one.
   */
  key: string;
  kicker: string;
  title: string;
  summary: string;
  /**
   * Each text also serves as its own key, so none may repeat within a page.
   */
  bullets: readonly string[];
  example: string;
  /**
   * An element made once when the module loads, so it can take nothing from the tour's state.
   */
  demo: ReactNode;
}

/** What Riziro is good for. */
export const tourPages: readonly TourPage[] = [
  {
    key: "agent",
    kicker: "Agent",
    title: "说清目标，它把事做完",
    summary: "拆步骤、读文件、跑命令，做完回来汇报。你只需要说清要什么结果。",
    bullets: ["多步任务自动推进", "改了哪些文件可以直接对照", "结果落到工作区，不只在聊天里"],
    example: "分析 @销售.xlsx，找出下滑原因，写成报告",
    demo: <AgentDemo />,
  },
  {
    key: "chat",
    kicker: "Chat",
    title: "不需要工作区的轻问答",
    summary: "翻译、改写、查资料、想方案。打开就能问，不用先建项目。",
    bullets: ["不绑定工作区", "适合一次性的问答", "和 Agent 会话各自独立"],
    example: "把这段话改成给客户看的正式邮件",
    demo: <ChatDemo />,
  },
  {
    key: "workspace",
    kicker: "工作区",
    title: "你的文件就是上下文",
    summary: "用 @ 把文件、文件夹带进对话；每个工作区有自己的记忆和技能。",
    bullets: ["@ 引用文件与目录", "工作区之间互不干扰", "改动可直接对照"],
    example: "按这份模板重写 @季度总结.md",
    demo: <WorkspaceDemo />,
  },
  {
    key: "planning",
    kicker: "规划",
    title: "重复的事交给定时任务",
    summary: "Todo 记要做的、日程排时间、定时任务到点自动跑，结果写回会话。",
    bullets: ["三个入口各自独立", "到点自动执行", "跑完推送提醒"],
    example: "每周一早九点整理上周进展并提醒我",
    demo: <PlanningDemo />,
  },
];
