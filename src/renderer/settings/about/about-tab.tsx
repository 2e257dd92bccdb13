/*
 * Stacks the cards of the about page in a fixed order. None of them gets props from here, so a
 * card can be moved or taken out without touching the others. Only the feedback form depends on an
 * answer from the host.
 */
import { desktopAPI } from "../../lib/desktop-api";
import { useHostData } from "../../lib/use-host-data";
import { SettingGroup } from "../../ui/setting-group";
import { EnvironmentCheckSection } from "./environment-check-section";
import { FeedbackForm } from "./feedback-form";
import { RuntimeSummaryCard } from "./runtime-summary-card";
import { SoftwareUpdateCard } from "./updates/software-update-card";
import { VersionHistoryCard } from "./updates/version-history-card";
import { VersionRow } from "./version-row";
import { WindowsShellCard } from "./windows-shell-card";

/** Which Riziro this is, what is newer, what it found on this machine, and a way to its makers. */
export function AboutTab() {
  // As long as there is no value this is undefined, and the form stays out of the page.
  const takesFeedback = useHostData("意见反馈", desktopAPI.getMakersPages).value?.takesFeedback;
  return (
    <div className="flex flex-col gap-6">
      <SettingGroup title="关于 Riziro" description="AI 智能体桌面工作台 — Riziro">
        <VersionRow />
      </SettingGroup>
      <SoftwareUpdateCard />
      <RuntimeSummaryCard />
      <EnvironmentCheckSection />
      <WindowsShellCard />
      <VersionHistoryCard />
      {takesFeedback && <FeedbackForm />}
    </div>
  );
}
