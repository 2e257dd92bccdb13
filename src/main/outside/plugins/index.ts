/**
 * Plugins: packages with pages of the web, which people install and allow to do certain things.
 *
 * A page is a frame with an origin of its own (`pages/served-files`) in a window of ours or in a page that nobody sees.
 * What it asks comes through that page (`plugin:page-request`), is a row of `pages/requests`, and if it is an operation a
 * row of `operations` too. Each thing that a plugin does through the host passes one gate: `grants.permit`. A package that
 * has changed since the person saw it has no grant until they allow it anew.
 */
import { readFile } from "node:fs/promises";
import type { DesktopRuntime, DesktopWindow } from "@riziro/desktop";
import type { HttpClient } from "@riziro/desktop/network";
import type { SecretBox } from "@riziro/storage/secrets";
import { isPlacementDeclared } from "@riziro/shared/plugins";
import { createCredentials } from "./credentials";
import { createGrants } from "./grants";
import type { PersonPorts } from "./grants/ask-person";
import { registerPluginHandlers } from "./handlers";
import { createDispatcher, createRequestLimiter, PluginHostError, rightsRevoked, type HostPorts } from "./operations";
import { createPluginChanges, createPluginLibrary, createPluginRegistry } from "./packages";
import { createFloatingPages } from "./pages/floating";
import { createPageRequests, type PageRequestTable } from "./pages/requests";
import { createServedFiles } from "./pages/served-files";
import { createPluginStorage } from "./pages/storage";
import { createUnseenPages } from "./pages/unseen-pages";
import { createPluginViews } from "./pages/views";
import { createRouting } from "./routing";
import { createAgentTools, createToolCalls } from "./tools";

export type { HostPorts };

export interface PluginsPorts extends Pick<PersonPorts, "nameOfWorkspace"> {
  desktop: Pick<
    DesktopRuntime,
    "messages" | "schemes" | "windows" | "dialogs" | "system" | "hiddenPages" | "secureStorage"
  >;
  paths: {
    pluginsDir: string;
    pluginsIndexPath: string;
    pluginPermissionsPath: string;
    pluginDataDir: string;
    pluginCredentialsPath: string;
    pluginRoutingPath: string;
    /** The built script that makes `riziro`. */
    bridge: string;
  };
  applicationVersion: string;
  secrets: SecretBox;
  http: HttpClient;
  host: HostPorts;
  mainWindow(): DesktopWindow | undefined;
  openLinksOf(window: DesktopWindow): void;
  isDark(): Promise<boolean>;
}

export type Plugins = ReturnType<typeof createPlugins>;

export function createPlugins({ desktop, paths, applicationVersion, isDark, host, ...ports }: PluginsPorts) {
  const { messages, schemes, dialogs } = desktop;
  const registry = createPluginRegistry(paths.pluginsIndexPath);
  const place = { folder: paths.pluginsDir, registry, applicationVersion };
  const library = createPluginLibrary(place);
  const grants = createGrants({ path: paths.pluginPermissionsPath, library });
  const limiter = createRequestLimiter();
  const storage = createPluginStorage(paths.pluginDataDir);
  const views = createPluginViews();
  const floating = createFloatingPages({ ...desktop, ...ports });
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
      for (const page of first) {
        // The person may have changed their mind.
        await grants.permit(id, "window.floating");
        await floating.show(id, page);
      }
    } catch (error) {
      if (!(error instanceof PluginHostError)) console.warn(`[插件] ${id} 的悬浮窗口没有打开:`, error);
    }
  }

  const changes = createPluginChanges({
    ...place,
    library,
    stop: (id) => stop(id, rightsRevoked()),
    forget(id) {
      for (const { forget } of [grants, credentials, routing]) forget(id);
    },
    replaced: grants.replaced,
    changed,
  });

  const credentials = createCredentials({ ...ports, ...desktop, path: paths.pluginCredentialsPath });
  const { channels } = host;
  const routing = createRouting({ path: paths.pluginRoutingPath, library, grants, channels, messages });
  async function openDispatcher() {
    const { createOperationTable } = await import("./operations/table");
    const table = createOperationTable({ ...host, ...routing, ...ports, dialogs, credentials, floating });
    return createDispatcher({ grants, limiter, table });
  }
  /** All that pages can ask for loads with the first request. */
  let dispatcher: ReturnType<typeof openDispatcher> | undefined;
  const requests = createPageRequests({ library, storage, isDark });
  const unseenPages = createUnseenPages({ ...desktop, views });
  const calls = createToolCalls({ library, grants, limiter, unseenPages });
  Object.assign(requests.table, calls.requests, {
    "plugin-host:call": async (...request) => (await (dispatcher ??= openDispatcher()))(...request),
  } satisfies PageRequestTable);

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
    credentials,
    routing,
    changed,
    ...ports,
  });

  return {
    /** Before the first of them are needed: who chooses models, and what is to be seen from the start. */
    prepareRouting: routing.prepare,
    async start(): Promise<void> {
      for (const { manifest } of await library.list()) await begin(manifest.id);
    },

    routeModel: routing.route,
    forgetConversation: routing.forgetConversation,
    copyRouting: routing.copy,
    toolsFor: createAgentTools({ library, grants, calls }),

    merge: changes.merge,
    mergeData: storage.merge,

    /** Light has become dark, or the other way round. */
    async themeChanged(): Promise<void> {
      await Promise.allSettled(views.all().map(requests.tellContext));
    },
    /** What plugins have told to keep is on the disk afterwards. */
    flush: storage.flush,
  };
}
