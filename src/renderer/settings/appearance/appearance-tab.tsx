/*
 * Stacks the theme choice, the skins and the interface settings; each of them handles its own
 * state.
 */
import { InterfaceSettings } from "./interface-settings";
import { SkinSection } from "./skins/skin-section";
import { ThemeChoice } from "./theme-choice";

export function AppearanceTab() {
  return (
    <div className="flex flex-col gap-6">
      <ThemeChoice />
      <SkinSection />
      <InterfaceSettings />
    </div>
  );
}
