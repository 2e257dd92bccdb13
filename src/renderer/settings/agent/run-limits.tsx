/*
 * Sets the two limits at which a run stops: the number of model requests and the estimated cost.
 * Both are app settings, read on render and saved one at a time, so changing one leaves the other
 * out of the update.
 */
import { useSetAtom } from "jotai";
import { updateAppSettingsAtom, useAppSetting } from "../../state/settings/app-settings";
import { NumberField } from "../../ui/number-field";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";

/** Where an agent stops by itself, whatever it was asked for. */
export function RunLimits() {
  // A limit that was never stored is shown as 0, which the row describes as unlimited. The same
  // goes for the budget, which also accepts decimals.
  const turns = useAppSetting("agentMaxTurns") ?? 0;
  const budget = useAppSetting("agentMaxBudgetUsd") ?? 0;
  const update = useSetAtom(updateAppSettingsAtom);
  return (
    <SettingGroup
      title="运行上限"
      description="你发出一条消息后，Agent 一直工作到完成为止。到了上限它会停下，已完成的部分保留；发送“继续”可以接着做。"
    >
      <SettingRow label="最大轮次" description="一次运行里最多请求模型多少次。 0 = 不限。">
        <NumberField
          value={turns}
          most={10_000}
          unit="次"
          onChange={(agentMaxTurns) => void update({ agentMaxTurns }, "保存失败，请重试")}
        />
      </SettingRow>
      <SettingRow label="预算上限" description="一次运行的花费，按模型的公开价格估算。 0 = 不限。">
        <NumberField
          value={budget}
          most={10_000}
          hasDecimals
          unit="美元"
          onChange={(agentMaxBudgetUsd) => void update({ agentMaxBudgetUsd }, "保存失败，请重试")}
        />
      </SettingRow>
    </SettingGroup>
  );
}
