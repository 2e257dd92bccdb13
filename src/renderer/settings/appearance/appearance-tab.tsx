import type { ThemeMode } from "@riziro/shared/settings";
import { useAtomValue, useStore } from "jotai";
import { useAction } from "../../lib/use-action";
import { chooseTheme } from "../../shell/entry/theme/theme-settings";
import { themeModeAtom } from "../../shell/entry/theme/theme-state";
import { SegmentedChoice } from "../../ui/segmented-choice";
import { SettingGroup } from "../../ui/setting-group";
import { SettingRow } from "../../ui/setting-row";

const modes: { value: ThemeMode; label: string }[] = [
  { value: "light", label: "浅色" },
  { value: "dark", label: "深色" },
  { value: "system", label: "跟随系统" },
];

export function AppearanceTab() {
  const store = useStore();
  const mode = useAtomValue(themeModeAtom);
  const choose = useAction("外观没能保存", (themeMode: ThemeMode) => chooseTheme(store, { themeMode }));
  return (
    <SettingGroup>
      <SettingRow label="主题">
        <SegmentedChoice options={modes} value={mode} onChange={choose.run} isBusy={choose.isBusy} />
      </SettingRow>
    </SettingGroup>
  );
}
