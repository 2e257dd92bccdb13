/*
 * Gives each planning section a page component that takes no props. They share `PlanningPage`,
 * which shows the section and, when another is picked, writes its view name to
 * `activeMainViewAtom`: "goals" becomes "planning-goals".
 */
import { useSetAtom } from "jotai";
import { activeMainViewAtom } from "../../state";
import { PlanningView, type PlanningSection } from "./planning-view";

// A page for each entry of the rail.

function PlanningPage({ section }: { section: PlanningSection }) {
  const show = useSetAtom(activeMainViewAtom);
  return <PlanningView section={section} onSection={(next) => show(`planning-${next}`)} />;
}

export const TodosPage = () => <PlanningPage section="todos" />;
export const AutomationsPage = () => <PlanningPage section="automations" />;
export const GoalsPage = () => <PlanningPage section="goals" />;
export const CalendarPage = () => <PlanningPage section="calendar" />;
