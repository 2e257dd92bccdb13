import { desktopAPI } from "../../lib/desktop-api";
import { useHostData } from "../../lib/use-host-data";

/** Why Riziro has no keys in other programs on this desktop. Null where it can have them, and until that is known. */
export const useWhyNoSystemKeys = (): string | null => useHostData("全局快捷键", desktopAPI.whyNoGlobalShortcuts).value;
