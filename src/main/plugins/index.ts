/**
 * Plugins: packages with pages of the web, which people install and allow to do certain things.
 *
 * A page is a frame with an origin of its own (`pages/served-files`) in a window of ours or in a page that nobody sees.
 * What it asks comes through that page (`plugin:page-request`), is a row of `pages/requests`, and if it is an operation a
 * row of `operations` too. Each thing that a plugin does through the host passes one gate: `grants.permit`.
 */
import { readFile } from "node:fs/promises";
import type { DesktopRuntime, DesktopWindow } from "@riziro/desktop";
import { isPlacementDeclared } from "@riziro/shared/plugins";
import { createGrants } from "./grants";
import type { PersonPorts } from "./grants/ask-person";
import { registerPluginHandlers } from "./handlers";
import {
  createDispatcher,
  createRequestLimiter,
  rightsRevoked,
  type OperationTable,
  PluginHostError,
} from "./operations";
import { createFloatingOperations } from "./operations/floating";
import { createPluginChanges, createPluginLibrary, createPluginRegistry } from "./packages";
import { createFloatingPages } from "./pages/floating";
import { createPageRequests } from "./pages/requests";
import { createServedFiles } from "./pages/served-files";
import { createPluginStorage } from "./pages/storage";
import { createPluginViews } from "./pages/views";

export interface PluginsPorts extends Pick<PersonPorts, "nameOfWorkspace"> {
  desktop: Pick<DesktopRuntime, "messages" | "schemes" | "windows" | "dialogs" | "system">;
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
  const floating = createFloatingPages(desktop);
  const changed = () => messages.sendToAll("plugin:changed");

  /** Nothing of it runs any more, and nobody sees it. */
  function stop(id: string, reason?: PluginHostError): void {
    floating.endPlugin(id);
    views.endPlugin(id, reason);
  }

  /** The windows that it wants to be there from the start, if it may show any. */
  async function begin(id: string): Promise<void> {
    try {
      const { plugin } = await grants.permit(id, "window.floating");
      const pages = plugin.manifest.contributes.pages ?? [];
      const first = pages.filter((page) => isPlacementDeclared(page, "floating") && page.floatingWindow?.showOnStart);
      for (const page of first) await floating.show(id, page);
    } catch (error) {
      if (!(error instanceof PluginHostError)) console.warn(`[插件] ${id} 的悬浮窗口没有打开:`, error);
    }
  }

  const changes = createPluginChanges({
    ...place,
    library,
    stop: (id) => stop(id, rightsRevoked()),
    forget: grants.forget,
    replaced: grants.replaced,
    changed,
  });

  const table: OperationTable = { ...createFloatingOperations(floating) };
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
    begin,
    stop,
    requests,
    changed,
    ...ports,
  });

  return {
    async start(): Promise<void> {
      for (const { manifest } of await library.list()) await begin(manifest.id);
    },

    join: changes.join,
    joinData: storage.join,

    /** Light has become dark, or the other way round. */
    async themeChanged(): Promise<void> {
      await Promise.allSettled(views.all().map(requests.tellContext));
    },
    /** What plugins have told to keep is on the disk afterwards. */
    flush: storage.flush,
  };
}
