/*
 * Stacks the groups of usage settings in a fixed order. Nothing is passed to them, as each reads
 * and saves its own settings, so their order can change without touching the groups themselves.
 */
import { ArchiveSettings } from "./archive-settings";
import { GoalSettings } from "./goal-settings";
import { HoverPreviewSetting } from "./hover-preview-setting";
import { NoticeSettings } from "./notice-settings";
import { ReadingSettings } from "./reading-settings";
import { ScrollingSettings } from "./scrolling-settings";
import { WritingSettings } from "./writing-settings";

export function UsageTab() {
  return (
    <div className="flex flex-col gap-6">
      <WritingSettings />
      <ReadingSettings />
      <ScrollingSettings />
      <HoverPreviewSetting />
      <ArchiveSettings />
      <NoticeSettings />
      <GoalSettings />
    </div>
  );
}
