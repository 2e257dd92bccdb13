/*
 * Lists the pages that can fill the main area in place of the tabs, and exports them as one array.
 * Each row joins a page that is loaded on demand with the selectors for its keyboard focus and,
 * for pages reached from the rail, an icon and a hook for the button's text. The hooks read counts
 * from shared jotai atoms, so a button's label follows the state without its page being loaded.
 * The order of the rows matters, because the exported array keeps it.
 */
import { Blocks, Brain, CalendarClock, CalendarDays, IdCard, ListTodo, type LucideIcon, Target } from "lucide-react";
import { useAtomValue } from "jotai";
import { lazy, type ComponentType } from "react";
import type { MainView, SessionType } from "../state";
import { capabilitiesAtom } from "../state/agents";
import { automationsAtom } from "../state/automations";
import { workingGoalCountAtom, waitingGoalCountAtom } from "../state/goals/counts";
import { openTodoCountAtom, todaysEventCountAtom } from "../state/planning/counts";

interface MainViewRow {
  /**
   * Each one is wrapped in lazy, so its module is fetched when the page is first rendered and the
   * component must stand under a Suspense boundary. lazy wants a default export, hence the small
   * object built around each named one.
   */
  Page: ComponentType;
  /** The page's keyboard region, and in it what gets the focus first: the first of these that is there. */
  region: string;
  /**
   * Selectors in order of preference. The skills page, for example, names the selected tab first
   * and falls back to the skills tab if none is selected.
   */
  entrances: readonly string[];
  /** Its button in the rail. A page without one is opened by another page. */
  rail?: {
    icon: LucideIcon;
    onlyIn?: SessionType;
    /**
     * A hook, since most rows read atoms in it. Call it during render and under the rules of
     * hooks, so one component must not switch between the hooks of different rows.
     */
    useText(): RailText;
  };
}

interface RailText {
  label: string;
  tooltip?: string;
  /** A dot says that something waits there. */
  hasNews?: boolean;
}

/** The pages that take the place of the tabs, in the order of the rail. */
const rows: Readonly<Record<Exclude<MainView, "conversations">, MainViewRow>> = {
  "planning-todos": {
    Page: lazy(async () => ({ default: (await import("./planning/planning-pages")).TodosPage })),
    region: "planning",
    entrances: ["[data-planning-primary-action=todos]"],
    rail: {
      icon: ListTodo,
      useText() {
        const count = useAtomValue(openTodoCountAtom);
        return { label: `Todo，${count} 项待完成`, tooltip: `Todo（${count} 项待完成）` };
      },
    },
  },
  "planning-calendar": {
    Page: lazy(async () => ({ default: (await import("./planning/planning-pages")).CalendarPage })),
    region: "planning",
    entrances: ["[data-planning-primary-action=calendar]"],
    rail: {
      icon: CalendarDays,
      useText() {
        const count = useAtomValue(todaysEventCountAtom);
        return { label: `日程，今天 ${count} 个安排`, tooltip: `日程（今天 ${count} 个安排）` };
      },
    },
  },
  "planning-automations": {
    Page: lazy(async () => ({ default: (await import("./planning/planning-pages")).AutomationsPage })),
    region: "planning",
    entrances: ["[data-planning-primary-action=automations]"],
    rail: {
      icon: CalendarClock,
      useText() {
        // The list may be absent, which counts as 0 tasks here.
        const count = useAtomValue(automationsAtom)?.length ?? 0;
        return { label: `定时任务，${count} 个任务`, tooltip: `定时任务（${count} 个）` };
      },
    },
  },
  "planning-goals": {
    Page: lazy(async () => ({ default: (await import("./planning/planning-pages")).GoalsPage })),
    region: "planning",
    entrances: ["[data-planning-primary-action=goals]"],
    rail: {
      icon: Target,
      useText() {
        const working = useAtomValue(workingGoalCountAtom);
        const waiting = useAtomValue(waitingGoalCountAtom);
        // With 2 working and 1 waiting this gives "2 个进行中，1 个待处理". Without waiting goals the
        // second half is left out, and the dot with it.
        const text = waiting > 0 ? `${working} 个进行中，${waiting} 个待处理` : `${working} 个进行中`;
        return { label: `Goal，${text}`, tooltip: `Goal（${text}）`, hasNews: waiting > 0 };
      },
    },
  },
  "agent-skills": {
    Page: lazy(async () => ({ default: (await import("./skills/agent-skills-view")).AgentSkillsView })),
    region: "agent-skills",
    entrances: ["[data-agent-skill-tab][aria-selected=true]", "[data-agent-skill-tab=skills]"],
    rail: {
      icon: Blocks,
      onlyIn: "agent",
      useText() {
        // Absent capabilities count as an empty list, so the label says 0 and no dot is shown.
        const skills = useAtomValue(capabilitiesAtom)?.skills ?? [];
        const updates = skills.filter(({ hasUpdate }) => hasUpdate).length;
        // The empty string is falsy, so both templates below drop their separator and brackets
        // with it. With 5 skills and 2 updates the label ends in "5 个能力，2 个可更新"; with no updates
        // it ends in "5 个能力".
        const news = updates > 0 ? `${updates} 个可更新` : "";
        return {
          label: `Agent 技能，${skills.length} 个能力${news && `，${news}`}`,
          tooltip: `Agent 技能${news && `（${news}）`}`,
          hasNews: updates > 0,
        };
      },
    },
  },
  "agent-memory": {
    Page: lazy(async () => ({ default: (await import("./memory/agent-memory-view")).AgentMemoryView })),
    region: "agent-memory",
    entrances: ["[role=treeitem][tabindex='0']", "[data-view-search=agent-memory]"],
    rail: {
      icon: Brain,
      onlyIn: "agent",
      useText: () => ({ label: "Agent 记忆", tooltip: "Agent 记忆（工作区长期记忆）" }),
    },
  },
  "user-profile": {
    Page: lazy(async () => ({ default: (await import("./profile/user-profile-view")).UserProfileView })),
    region: "user-profile",
    entrances: ["[data-user-profile-primary-action]"],
    rail: { icon: IdCard, useText: () => ({ label: "我的画像", tooltip: "我的画像（所有工作区共享）" }) },
  },
  "user-profile-files": {
    Page: lazy(async () => ({ default: (await import("./memory/global-memory-files-view")).GlobalMemoryFilesView })),
    region: "user-profile",
    entrances: ["[role=treeitem][tabindex='0']"],
  },
};

/**
 * Object.entries keeps the order in which these keys are written, but types them as plain strings,
 * so the cast restores the exact ids.
 */
export const mainViews = Object.entries(rows).map(([id, row]) => ({ ...row, id: id as keyof typeof rows }));
