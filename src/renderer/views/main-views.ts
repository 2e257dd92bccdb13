import { Blocks, type LucideIcon } from "lucide-react";
import { lazy, type ComponentType } from "react";
import type { MainView, SessionType } from "../state";

interface MainViewRow {
  id: MainView;
  Page: ComponentType;
  /** The page's keyboard region, and in it what gets the focus first: the first of these that is there. */
  region: string;
  entrances: readonly string[];
  /** Its button in the rail. A page without one is opened by another page. */
  rail?: {
    icon: LucideIcon;
    onlyIn?: SessionType;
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
export const mainViews: readonly MainViewRow[] = [
  {
    id: "agent-skills",
    Page: lazy(async () => ({ default: (await import("./skills/agent-skills-view")).AgentSkillsView })),
    region: "agent-skills",
    entrances: ["[data-agent-skill-tab][aria-selected=true]", "[data-agent-skill-tab=skills]"],
    rail: { icon: Blocks, onlyIn: "agent", useText: () => ({ label: "Agent 技能" }) },
  },
];
