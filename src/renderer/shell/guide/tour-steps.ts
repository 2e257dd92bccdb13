import type { SwitchedShortcut } from "../../settings/shortcuts/global-shortcut-switch";
import type { TourSide } from "./place-tour-card";

/** Raise it to show a changed tour once more to everybody. */
export const COACH_TOUR_VERSION = 1;

interface TourStep {
  title: string;
  body: string;
  /** The `data-tour` mark of what the step speaks of. A step whose target nobody can see is left out. */
  target: string;
  placement?: TourSide;
  /** The person decides here whether these keys work in every program. */
  systemKeys?: SwitchedShortcut;
}

export const tourSteps: readonly TourStep[] = [
  {
    target: "mode-switch",
    title: "Agent 和 Chat",
    body: "Agent 在你的文件夹里读文件、改文件、跑命令；Chat 是不碰文件的轻问答。随时可以切换。",
    placement: "right",
  },
  {
    target: "new-session",
    title: "一件事一个会话",
    body: "从这里新建。它们都留在下面的列表里，可以搜索、置顶和归档。",
    placement: "right",
  },
  {
    target: "composer",
    title: "把事情交代清楚",
    body: "写下想要的结果，用 @ 引用文件，把文件拖进来也行。下面可以选模型和权限。",
    placement: "top",
  },
  {
    target: "agent-skills",
    title: "Agent 技能",
    body: "给 Agent 装上做某类事的本领：Skills、预设和 MCP 服务器都在这里。",
    placement: "right",
  },
  {
    target: "settings",
    title: "设置",
    body: "模型渠道、外观和快捷键都在这里。还没有模型时，先来添加一个渠道。",
    placement: "right",
  },
  {
    target: "settings",
    title: "从别的程序回来",
    body: "在任何程序里按一组键，就能回到 Riziro。编辑器等程序可能也用这组键，所以由你决定要不要打开。",
    placement: "right",
    systemKeys: "show-main-window",
  },
];

export const finishStep = {
  title: "就这些",
  body: "现在写下第一件想做的事吧。",
};
