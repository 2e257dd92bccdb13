export { PresetsManager } from "./presets-manager";
export { usePresets } from "./use-presets";
