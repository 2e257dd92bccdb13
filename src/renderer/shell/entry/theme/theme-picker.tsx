/*
 * Shows light, dark and system as one segmented choice. The selected value comes from
 * themeModeAtom and not from local state, so it follows the atom. A pick goes through useAction to
 * chooseTheme, and its busy flag goes to the control.
 */
import type { ThemeMode } from "@riziro/shared/settings";
import { useAtomValue, useStore } from "jotai";
import { useCallback } from "react";
import { useAction } from "../../../lib/use-action";
import { SegmentedChoice } from "../../../ui/segmented-choice";
import { chooseTheme } from "./theme-settings";
import { themeModeAtom } from "./theme-state";

const options: { value: ThemeMode; label: string }[] = [
  { value: "light", label: "浅色" },
  { value: "dark", label: "深色" },
  { value: "system", label: "跟随系统" },
];

export function ThemePicker() {
  const store = useStore();
  const mode = useAtomValue(themeModeAtom);
  const choose = useAction(
    "外观没能保存",
    useCallback((themeMode: ThemeMode) => chooseTheme(store, { themeMode }), [store]),
  );
  return (
    <SegmentedChoice aria-label="外观" options={options} value={mode} onChange={choose.run} isBusy={choose.isBusy} />
  );
}
