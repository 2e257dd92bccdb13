import { useStore } from "jotai";
import { useEffect, type ReactNode } from "react";
import { desktopAPI } from "../../lib/desktop-api";
import { WindowIcon } from "../../state/app-icon";
import { KeyboardShortcuts, useShortcut } from "../../state/keys";
import { followAppSettings } from "../../state/settings/app-settings";
import { ThemeInitializer } from "../../state/theme/theme-initializer";
import { NoticeStack } from "../../ui/notice-stack";
import { TextMenu } from "../text-menu/text-menu";
import { LostLineBar } from "./lost-line-bar";

/** Around what a window is there for: all that people expect of any window. */
export function SpecialWindow({ children }: { children: ReactNode }) {
  const store = useStore();
  useEffect(() => followAppSettings(store), [store]);
  // Such a window has no tabs, so the key means the window.
  useShortcut("close-tab", () => void desktopAPI.windowClose());
  return (
    <>
      <ThemeInitializer />
      <LostLineBar />
      <TextMenu />
      <KeyboardShortcuts />
      <WindowIcon />
      {children}
      <NoticeStack />
    </>
  );
}
