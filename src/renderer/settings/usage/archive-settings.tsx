/*
 * Offers the settings for automatic archiving: after how many idle days it happens, and how many
 * recent sessions of a workspace are spared. Each choice is saved as soon as it is made. The
 * clean-up period for archived sessions is only read here, to word the description.
 */
import { useSetAtom } from "jotai";
import { updateAppSettingsAtom, useAppSetting } from "../../state/settings/app-settings";
import { Select } from "../../ui/select";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";

/**
 * The select works with texts, so counts become text here and numbers again on change: 7 is
 * offered as "7" and saved as 7.
 */
const days = [0, 3, 7, 14, 30, 90].map((count) => ({
  value: String(count),
  label: count === 0 ? "从不" : `${count} 天`,
}));
const kept = [0, 1, 3, 5, 10].map((count) => ({
  value: String(count),
  label: count === 0 ? "不保留" : `${count} 个`,
}));

export function ArchiveSettings() {
  // A stored 0 means never and has to survive, so only a missing value becomes 7.
  const afterDays = useAppSetting("archiveAfterDays") ?? 7;
  // Zero days disables this choice but leaves its stored value alone.
  const keep = useAppSetting("archiveKeepRecentPerWorkspace") ?? 3;
  const deletedAfter = useAppSetting("autoCleanupArchivedDays") ?? 0;
  const update = useSetAtom(updateAppSettingsAtom);
  return (
    <SettingGroup
      title="自动归档"
      description={
        deletedAfter > 0
          ? `归档后可以在侧边栏的归档里找回。Agent 会话归档 ${deletedAfter} 天后会自动删除对话内容，可以在“数据管理”里修改。`
          : "归档的对话不会删除，随时可以在侧边栏的归档里找回。"
      }
    >
      <SettingRow label="多久没有活动后归档" description="每天以及启动时检查一次；置顶的不会归档">
        <Select
          options={days}
          value={String(afterDays)}
          onChange={(value) => void update({ archiveAfterDays: Number(value) })}
        />
      </SettingRow>
      <SettingRow label="每个工作区保留的会话" description="最近的这些 Agent 会话无论多久没有活动都不归档">
        <Select
          options={kept}
          value={String(keep)}
          disabled={afterDays === 0}
          onChange={(value) =>
            void update({ archiveKeepRecentPerWorkspace: Number(value) }, "保留会话数保存失败，请重试")
          }
        />
      </SettingRow>
    </SettingGroup>
  );
}
