/*
 * Lays out the settings of the agent tab and holds two of its groups itself: the default effort
 * and the suggestions after a turn. Both read their value with useAppSetting and write it through
 * updateAppSettingsAtom, with a message for a save that fails. They keep no copy of their own, so
 * what they show follows the stored setting.
 */
import { EFFORT_LEVEL_LABELS, USUAL_EFFORT } from "@riziro/shared/reasoning";
import { useSetAtom } from "jotai";
import { AGENT_EFFORTS } from "../../state/agents/efforts";
import { updateAppSettingsAtom, useAppSetting } from "../../state/settings/app-settings";
import { SegmentedChoice } from "../../ui/segmented-choice";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";
import { Switch } from "../../ui/switch";
import { BuiltInTools } from "./built-in-tools";
import { LongSessions } from "./long-sessions";
import { OtherPrograms } from "./other-programs/other-programs";
import { RunLimits } from "./run-limits";

/**
 * Built once for the module, since neither the levels nor their labels depend on a render.
 */
const efforts = AGENT_EFFORTS.map((value) => ({ value, label: EFFORT_LEVEL_LABELS[value] }));

export function AgentTab() {
  return (
    <div className="flex flex-col gap-6">
      <DefaultEffort />
      <LongSessions />
      <RunLimits />
      <TurnSuggestions />
      <BuiltInTools />
      <OtherPrograms />
    </div>
  );
}

/** What a session begins with, unless it or its preset chooses otherwise. */
function DefaultEffort() {
  // The usual effort stands in while nothing is stored; it is not written until the person makes a
  // choice.
  const effort = useAppSetting("agentEffort") ?? USUAL_EFFORT;
  const update = useSetAtom(updateAppSettingsAtom);
  return (
    <SettingGroup title="默认推理行为" description="作为会话未单独指定时的默认值；会话和预设中的选择优先。">
      <SettingRow label="思考强度" description="低强度响应更快，高强度适合复杂任务。实际支持的档位由内核与模型决定。">
        <SegmentedChoice<string>
          options={efforts}
          value={effort}
          onChange={(agentEffort) => void update({ agentEffort }, "思考强度保存失败，请重试")}
        />
      </SettingRow>
    </SettingGroup>
  );
}

function TurnSuggestions() {
  // Only a stored false turns this off. A setting that was never stored is undefined and counts as
  // on.
  const isEnabled = useAppSetting("turnSuggestionsEnabled") !== false;
  const update = useSetAtom(updateAppSettingsAtom);
  return (
    <SettingGroup title="输入建议" description="回合结束后，在输入框里给出下一句可发送的建议，减少重复输入。">
      <SettingRow
        label="回合结束建议"
        description="每轮正常结束后，用当前模型生成一句下一句输入建议，显示在输入框占位符里。Tab 接受，Esc 忽略；会额外消耗少量 token。"
      >
        <Switch
          checked={isEnabled}
          onChange={(turnSuggestionsEnabled) => void update({ turnSuggestionsEnabled }, "保存失败，请重试")}
        />
      </SettingRow>
    </SettingGroup>
  );
}
