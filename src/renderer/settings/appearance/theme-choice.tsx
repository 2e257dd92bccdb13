import { useAtomValue, useStore } from "jotai";
import { chooseTheme } from "../../state/theme/theme-settings";
import { themeModeAtom } from "../../state/theme/theme-state";
import { moveFocus } from "../../ui/move-focus";
import { SettingGroup } from "../../ui/setting-group";
import { ThemeSample } from "./theme-sample";

const modes = [
  { value: "light", label: "浅色" },
  { value: "dark", label: "深色" },
  { value: "system", label: "跟随系统" },
] as const;

export function ThemeChoice() {
  const store = useStore();
  const mode = useAtomValue(themeModeAtom);
  const entrance = modes.find(({ value }) => value === mode) ?? modes[0];
  return (
    <SettingGroup title="主题" description="对所有窗口立即生效">
      <div role="toolbar" aria-label="主题" onKeyDown={moveFocus} className="grid grid-cols-3 gap-4 p-4">
        {modes.map(({ value, label }) => (
          <button
            key={value}
            type="button"
            data-setting
            aria-pressed={value === mode}
            tabIndex={value === entrance.value ? 0 : -1}
            onClick={() => void chooseTheme(store, { themeMode: value }, "外观没能保存")}
            className="group flex flex-col gap-2 rounded-md text-control text-muted-foreground outline-offset-4 transition-colors hover:text-foreground aria-pressed:font-medium aria-pressed:text-foreground"
          >
            <span className="w-full overflow-hidden rounded-md ring-1 ring-line transition-shadow group-hover:ring-outline group-aria-pressed:ring-2 group-aria-pressed:ring-primary">
              <ThemeSample mode={value} />
            </span>
            {label}
          </button>
        ))}
      </div>
    </SettingGroup>
  );
}
