import { join } from "node:path";
import { rootPlaces } from "@riziro/session-store/root";
import { version } from "../../../package.json";
import { createPlugins } from "../plugins";
import type { Areas } from "./areas";

export function wirePlugins({ layout, desktop, builtDirectory, quit, shell, sessions, startup, carried }: Areas): void {
  const plugins = createPlugins({
    desktop,
    paths: { ...layout, bridge: join(builtDirectory, "plugin-bridge.js") },
    applicationVersion: version,
    mainWindow: () => shell.appWindows.primary()?.window,
    isDark: shell.skins.isDarkThemeActive,
    nameOfWorkspace: (id) => sessions.getWorkspace(id)?.name,
  });
  shell.onThemeChanged(() => void plugins.themeChanged());
  startup.push({ label: "showFloatingPlugins", kind: "after-start", afterMs: 1000, run: plugins.start });
  carried.documents.push(
    {
      place: rootPlaces.pluginsDir,
      isFolder: true,
      join: async (packed, { beside, warn }) =>
        plugins.join(packed as string, await beside(rootPlaces.pluginsIndexPath.path), warn),
    },
    // It has been read with the folder.
    { place: rootPlaces.pluginsIndexPath, join: () => false },
    { place: rootPlaces.pluginDataDir, isFolder: true, join: (packed) => plugins.joinData(packed as string) },
  );
  quit.flush.push({ label: "pluginStorage", run: plugins.flush });
}
