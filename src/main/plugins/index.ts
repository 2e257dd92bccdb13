/**
 * Plugins: packages with pages of the web, which people install and allow to do certain things.
 *
 * A page is a frame with an origin of its own (`pages/served-files`) in a window of ours or in a page that nobody sees.
 * What it asks comes through that page (`plugin:page-request`), is a row of `pages/requests`, and if it is an operation a
 * row of `operations` too. Each thing that a plugin does through the host passes one gate: `grants.permit`.
 */
import { readFile } from "node:fs/promises";
import type { DesktopRuntime, DesktopWindow } from "@riziro/desktop";
import { createGrants } from "./grants";
import type { PersonPorts } from "./grants/ask-person";
import { registerPluginHandlers } from "./handlers";
import { createDispatcher, createRequestLimiter, rightsRevoked, type OperationTable } from "./operations";
import { createPluginChanges, createPluginLibrary, createPluginRegistry } from "./packages";
import { createPageRequests } from "./pages/requests";
import { createServedFiles } from "./pages/served-files";
import { createPluginStorage } from "./pages/storage";
import { createPluginViews } from "./pages/views";

export interface PluginsPorts extends Pick<PersonPorts, "nameOfWorkspace"> {
  desktop: Pick<DesktopRuntime, "messages" | "schemes" | "dialogs" | "system">;
  paths: {
    pluginsDir: string;
    pluginsIndexPath: string;
    pluginPermissionsPath: string;
    pluginDataDir: string;
    /** The built script that makes `riziro`. */
    bridge: string;
  };
  applicationVersion: string;
  mainWindow(): DesktopWindow | undefined;
  isDark(): Promise<boolean>;
}

export type Plugins = ReturnType<typeof createPlugins>;

export function createPlugins({ desktop, paths, applicationVersion, isDark, ...ports }: PluginsPorts) {
  const { messages, schemes } = desktop;
  const registry = createPluginRegistry(paths.pluginsIndexPath);
  const place = { folder: paths.pluginsDir, registry, applicationVersion };
  const library = createPluginLibrary(place);
  const grants = createGrants({ path: paths.pluginPermissionsPath, library });
  const limiter = createRequestLimiter();
  const storage = createPluginStorage(paths.pluginDataDir);
  const views = createPluginViews();
  const changed = () => messages.sendToAll("plugin:changed");

  const changes = createPluginChanges({
    ...place,
    library,
    stop: (id) => views.endPlugin(id, rightsRevoked()),
    replaced: grants.replaced,
    changed,
  });

  const table: OperationTable = {};
  const requests = createPageRequests({ library, storage, isDark });
  requests.table["plugin-host:call"] = createDispatcher({ grants, limiter, table });

  let bridge: Promise<string> | undefined;
  schemes.serve(
    "riziro-plugin",
    createServedFiles({
      library,
      bridge: () => (bridge ??= readFile(paths.bridge, "utf8")),
      isDark,
      appOrigin: schemes.policySourceOf("app"),
    }),
  );
  registerPluginHandlers({
    desktop,
    folder: paths.pluginsDir,
    library,
    changes,
    grants,
    views,
    requests,
    changed,
    ...ports,
  });

  return {
    /** Light has become dark, or the other way round. */
    async themeChanged(): Promise<void> {
      await Promise.allSettled(views.all().map(requests.tellContext));
    },
    /** What plugins have told to keep is on the disk afterwards. */
    flush: storage.flush,
  };
}
