import { MAXIMUM_HANDOFF_TURN_COUNT } from "@riziro/shared/settings";
import { useSetAtom } from "jotai";
import { useState } from "react";
import { useOnLeaving } from "../../lib/use-on-leaving";
import { updateAppSettingsAtom, useAppSetting } from "../../state/settings/app-settings";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";
import { TextField } from "../../ui/text-field";

export function LongSessions() {
  const stored = useAppSetting("handoffSuggestTurnCount");
  const update = useSetAtom(updateAppSettingsAtom);
  const [typed, setTyped] = useState<string>();

  function commit(): void {
    if (typed === undefined) return;
    setTyped(undefined);
    const handoffSuggestTurnCount = Math.min(Number(typed), MAXIMUM_HANDOFF_TURN_COUNT);
    if (handoffSuggestTurnCount !== stored) void update({ handoffSuggestTurnCount }, "保存失败，请重试");
  }
  useOnLeaving(commit);

  return (
    <SettingGroup
      title="长会话"
      description="会话越长，上下文越容易在压缩里丢失细节；交接让下一个会话从干净上下文接手。"
    >
      <SettingRow
        label="建议新开会话"
        description="超过这个轮数后，在输入框上方提示把当前进展整理成交接文档，并带着它开一个新会话。 0 = 关闭。"
      >
        <div className="tabular-nums [--field-width:88px] [&_input]:text-center">
          <TextField
            inputMode="numeric"
            trailing="轮"
            value={typed ?? String(stored)}
            onChange={(text) => setTyped(text.replace(/\D/g, ""))}
            onBlur={commit}
            onKeyDown={({ key, currentTarget }) => key === "Enter" && currentTarget.blur()}
          />
        </div>
      </SettingRow>
    </SettingGroup>
  );
}
