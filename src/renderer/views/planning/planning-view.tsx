/*
 * Draws the planning centre as a full screen with a header of sections and the body of the section
 * that is open. The view doesn't hold the open section itself: it comes in as a prop, and a choice
 * goes back out through `onSection`. The same view serves the main window and the planning window,
 * and in the latter it leaves out the way back and the button that opens a window of its own.
 * `windowSectionAtom` carries the section over to that window.
 */
import { useAtomValue, useSetAtom, useStore } from "jotai";
import { AppWindow } from "lucide-react";
import { useEffect } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { remembered } from "../../lib/remembered";
import { useAction } from "../../lib/use-action";
import { activeMainViewAtom } from "../../state";
import { automationEditorAtom } from "../../state/automations";
import { followWholeCalendar, todosAtom } from "../../state/planning/planning-lists";
import { isPlanningWindow } from "../../state/window/window-kind";
import { IconButton } from "../../ui/icon-button";
import { SegmentedChoice } from "../../ui/segmented-choice";
import { FullScreenBody, FullScreenFrame, FullScreenHeader } from "../frame";
import { AutomationsSection } from "./automations/automations-section";
import { CalendarSection } from "./calendar/calendar-section";
import { GoalsOverview } from "./goals/goals-overview";
import { TodosSection } from "./todos/todos-section";

export type PlanningSection = "todos" | "calendar" | "automations" | "goals";

/**
 * The order here is the order of the choices in the header. The list also decides which remembered
 * values count as a section, so a stored value that isn't among these is not accepted.
 */
const sections: readonly { value: PlanningSection; label: string }[] = [
  { value: "todos", label: "Todo" },
  { value: "calendar", label: "日程" },
  { value: "automations", label: "定时任务" },
  { value: "goals", label: "Goal" },
];

/** With what the planning window begins. */
export const windowSectionAtom = remembered<PlanningSection>("riziro-planning-section", "todos", (stored) =>
  sections.some(({ value }) => value === stored),
);

interface PlanningViewProps {
  section: PlanningSection;
  onSection(section: PlanningSection): void;
}

/** Where the person keeps what is to be done, and when. */
export function PlanningView({ section, onSection }: PlanningViewProps) {
  const isAlone = isPlanningWindow();
  const store = useStore();
  // What the call returns becomes the effect's cleanup, so following ends when the view goes or
  // the store changes.
  useEffect(() => followWholeCalendar(store), [store]);
  const show = useSetAtom(activeMainViewAtom);
  const openCount = useAtomValue(todosAtom).filter(({ status }) => status === "open").length;
  const setWindowSection = useSetAtom(windowSectionAtom);
  const closeAutomation = useSetAtom(automationEditorAtom);
  const detach = useAction("规划中心没能在新窗口打开", () => {
    // Has to come before the window is asked for, because `PlanningWindowApp` takes its section
    // from this atom.
    setWindowSection(section);
    return desktopAPI.openPlanningWindow();
  });
  // Also runs its first step when the chosen section is the open one, which is how an open
  // automation editor gives way to the list.
  function choose(next: PlanningSection): void {
    // Who chooses the section that is open wants its list back.
    closeAutomation(null);
    onSection(next);
  }
  return (
    <FullScreenFrame region="planning" label="规划中心">
      <FullScreenHeader
        title="规划中心"
        width="full"
        {...(!isAlone && { back: { label: "返回会话", onClick: () => show("conversations") } })}
        {...(section === "todos" && openCount > 0 && { subtitle: `${openCount} 项待完成` })}
        actions={
          <>
            <SegmentedChoice aria-label="规划中心的分区" options={sections} value={section} onChange={choose} />
            {!isAlone && (
              <IconButton label="在独立窗口打开" icon={<AppWindow />} isBusy={detach.isBusy} onClick={detach.run} />
            )}
          </>
        }
      />
      <FullScreenBody width="full">
        {section === "todos" && <TodosSection />}
        {section === "calendar" && <CalendarSection />}
        {section === "automations" && <AutomationsSection />}
        {section === "goals" && <GoalsOverview />}
      </FullScreenBody>
    </FullScreenFrame>
  );
}
