/*
 * Lets the person set after how many turns a handoff to a new session is suggested. The number is
 * read from the app settings and each change is written back to them.
 */
import { MAXIMUM_HANDOFF_TURN_COUNT } from "@riziro/shared/settings";
import { useSetAtom } from "jotai";
import { updateAppSettingsAtom, useAppSetting } from "../../state/settings/app-settings";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";
import { NumberField } from "../../ui/number-field";

export function LongSessions() {
  // Shown as stored, with no fallback here; 0 stands for switched off, and the shared maximum is
  // the upper bound.
  const turns = useAppSetting("handoffSuggestTurnCount");
  const update = useSetAtom(updateAppSettingsAtom);
  return (
    <SettingGroup
      title="长会话"
      description="会话越长，上下文越容易在压缩里丢失细节；交接让下一个会话从干净上下文接手。"
    >
      <SettingRow
        label="建议新开会话"
        description="超过这个轮数后，在输入框上方提示把当前进展整理成交接文档，并带着它开一个新会话。 0 = 关闭。"
      >
        <NumberField
          value={turns}
          most={MAXIMUM_HANDOFF_TURN_COUNT}
          unit="轮"
          onChange={(handoffSuggestTurnCount) => void update({ handoffSuggestTurnCount }, "保存失败，请重试")}
        />
      </SettingRow>
    </SettingGroup>
  );
}
