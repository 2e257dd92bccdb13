/** What the page of a plugin can ask besides the operations: who it is, and what it keeps. One row for each. */
import type { PluginPageRequests, PluginContext } from "@riziro/shared/plugins";
import type { Plugin, PluginLibrary } from "../packages";
import type { PluginStorage } from "./storage";
import type { PluginPageView } from "./views";

export type PageRequestTable = {
  [Name in keyof PluginPageRequests]?: (
    view: PluginPageView,
    ...args: PluginPageRequests[Name]["args"]
  ) => PluginPageRequests[Name]["answer"] | Promise<PluginPageRequests[Name]["answer"]>;
};

interface PageRequestPorts {
  library: Pick<PluginLibrary, "find">;
  storage: PluginStorage;
  isDark(): Promise<boolean>;
}

export function createPageRequests({ library, storage, isDark }: PageRequestPorts) {
  async function pluginOf({ pluginId }: PluginPageView): Promise<Plugin> {
    const plugin = await library.find(pluginId);
    if (!plugin?.enabled) throw new Error("插件已停用");
    return plugin;
  }
  /** What the manifest says is enough: nobody else has anything of it. */
  async function keeperOf(view: PluginPageView): Promise<string> {
    const { manifest } = await pluginOf(view);
    if (!manifest.permissions?.includes("pluginStorage")) throw new Error("插件未声明 pluginStorage 权限");
    return manifest.id;
  }

  async function contextOf(view: PluginPageView): Promise<PluginContext> {
    const { id, name, version, description, publisher } = (await pluginOf(view)).manifest;
    return {
      plugin: { id, name, version, ...(description && { description }), ...(publisher && { publisher }) },
      pageId: view.pageId,
      surface: view.instance.kind,
      locale: "zh-CN",
      theme: (await isDark()) ? "dark" : "light",
    };
  }

  const table: PageRequestTable = {
    "plugin-host:begin": (view) => view.begin(),
    "plugin-host:get-context": contextOf,
    "plugin-host:storage-get": async (view, key) => storage.get(await keeperOf(view), key),
    "plugin-host:storage-set": async (view, key, value) => storage.set(await keeperOf(view), key, value),
    "plugin-host:storage-delete": async (view, key) => storage.delete(await keeperOf(view), key),
  };

  return {
    table,
    /** Light and dark have changed, or what the page is about. */
    async tellContext(view: PluginPageView): Promise<void> {
      view.tell("plugin-host:context-changed", await contextOf(view));
    },
  };
}
