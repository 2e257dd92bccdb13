import { useStore } from "jotai";
import { useEffect, useState } from "react";
import { followCoreTarget } from "../../state/core-target/core-target-atoms";
import { followPlanning } from "../../state/planning/planning-lists";
import { followAppSettings } from "../../state/settings/app-settings";
import { ThemeInitializer } from "../../state/theme/theme-initializer";
import { NoticeStack } from "../../ui/notice-stack";
import { PlanningView, type PlanningSection } from "./planning-view";

/** All of the planning window's page. */
export function PlanningWindowApp() {
  const store = useStore();
  const [section, setSection] = useState<PlanningSection>("todos");
  useEffect(() => {
    document.title = "Riziro · 规划中心";
    window.dispatchEvent(new Event("riziro:page-ready"));
    const ends = [followCoreTarget(store), followPlanning(store), followAppSettings(store)];
    return () => ends.forEach((end) => end());
  }, [store]);
  return (
    <>
      <ThemeInitializer />
      <div className="h-full bg-card">
        <PlanningView section={section} onSection={setSection} standalone />
      </div>
      <NoticeStack />
    </>
  );
}
