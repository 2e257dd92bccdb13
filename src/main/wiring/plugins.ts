import { join } from "node:path";
import { version } from "../../../package.json";
import { createPlugins } from "../plugins";
import type { Areas } from "./areas";

export function wirePlugins({ layout, desktop, builtDirectory, quit, shell, sessions }: Areas): void {
  const plugins = createPlugins({
    desktop,
    paths: { ...layout, bridge: join(builtDirectory, "plugin-bridge.js") },
    applicationVersion: version,
    mainWindow: () => shell.appWindows.primary()?.window,
    isDark: shell.skins.isDarkThemeActive,
    nameOfWorkspace: (id) => sessions.getWorkspace(id)?.name,
  });
  shell.onThemeChanged(() => void plugins.themeChanged());
  quit.flush.push({ label: "pluginStorage", run: plugins.flush });
}
