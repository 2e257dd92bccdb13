/*
 * Sets how a Goal goes on while the user is silent, and what happens when the model proposes one.
 * Interval and count share a row because they form one rule: go on after so many minutes, at most
 * so many times. The controls only save what is chosen; no timer runs here.
 */
import type { GoalProposalPolicy } from "@riziro/shared/settings";
import { useSetAtom } from "jotai";
import { updateAppSettingsAtom, useAppSetting } from "../../state/settings/app-settings";
import { NumberField } from "../../ui/number-field";
import { Select } from "../../ui/select";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";

const policies: readonly { value: GoalProposalPolicy; label: string }[] = [
  { value: "alwaysAsk", label: "先问我" },
  { value: "auto", label: "直接建立" },
  { value: "disabled", label: "关闭" },
];
/**
 * The longest interval: 7 × 24 × 60 = 10080 minutes.
 */
const WEEK_IN_MINUTES = 7 * 24 * 60;

export function GoalSettings() {
  // A missing interval shows as 0, which the description of the row gives as off.
  const minutes = useAppSetting("goalIdleCheckinMinutes") ?? 0;
  // The count cannot go below 1, so switching the check off is done with the interval and not with
  // a count of zero.
  const count = useAppSetting("goalIdleCheckinMaxCount") ?? 3;
  // No fallback is chosen here; the select receives the setting as it is.
  const policy = useAppSetting("goalProposalPolicy");
  const update = useSetAtom(updateAppSettingsAtom);
  return (
    <SettingGroup title="Goal">
      <SettingRow
        label="Goal 空闲自检"
        description="默认关闭（0 分钟）。开启后，Goal 一轮结束后如果你没有发消息，隔一段时间自动继续；连续达到次数上限后停下等你，你发消息会清零计数并立即续跑。"
      >
        <span className="flex flex-wrap items-center justify-end gap-2">
          每
          <NumberField
            aria-label="空闲自检间隔（分钟）"
            value={minutes}
            most={WEEK_IN_MINUTES}
            unit="分钟"
            onChange={(goalIdleCheckinMinutes) => void update({ goalIdleCheckinMinutes })}
          />
          最多
          <NumberField
            aria-label="空闲自检次数上限"
            value={count}
            least={1}
            most={50}
            unit="次"
            onChange={(goalIdleCheckinMaxCount) => void update({ goalIdleCheckinMaxCount })}
          />
        </span>
      </SettingRow>
      <SettingRow
        label="模型提议建立 Goal"
        description="长任务里模型发现「这需要多轮持续执行」时，可以建议建立一个 Goal。提议不会打断当前这一轮。"
      >
        <Select
          options={policies}
          value={policy}
          onChange={(goalProposalPolicy) => void update({ goalProposalPolicy })}
        />
      </SettingRow>
    </SettingGroup>
  );
}
