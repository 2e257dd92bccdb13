import { SettingGroup } from "../../ui/setting-group";
import { EnvironmentCheckSection } from "./environment-check-section";
import { RuntimeSummaryCard } from "./runtime-summary-card";
import { VersionRow } from "./version-row";
import { WindowsShellCard } from "./windows-shell-card";

/** Which Riziro this is, and what it found on this machine. */
export function AboutTab() {
  return (
    <div className="flex flex-col gap-6">
      <SettingGroup title="关于 Riziro" description="AI 智能体桌面工作台 — Riziro">
        <VersionRow />
      </SettingGroup>
      <RuntimeSummaryCard />
      <EnvironmentCheckSection />
      <WindowsShellCard />
    </div>
  );
}
