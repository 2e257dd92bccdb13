import { push, request } from "./row";
import type {
  PluginListEntry,
  PluginOperationResult,
  PluginPagePreference,
  PluginPageReference,
  PluginRouting,
  PluginViewInstance,
  PluginViewLayout,
} from "./types/plugin";

/** Installed plugins and the places where their pages show. */
export const pluginMessages = {
  "plugin:set-credential": request<[pluginId: string, id: string, secret: string | null], void>().as(
    "setPluginCredential",
  ),
  "plugin:authorize": request<[pluginId: string], boolean>().as("authorizePlugin"),
  "plugin:revoke": request<[pluginId: string], void>().as("revokePluginPermissions"),
  "plugin:activate": request<
    [pluginId: string, pageId: string, reference?: PluginPageReference, placement?: "tab" | "settings" | "sidebar"],
    void
  >().as("activatePluginPage"),
  "plugin:routing-get": request<[key: string], PluginRouting>().as("getPluginRouting"),
  "plugin:routing-set": request<[key: string, pluginId: string | null], void>().as("setPluginRouting"),
  "plugin:routing-changed": push<[change: { key: string; state: PluginRouting }]>().as("onPluginRoutingChanged"),
  "plugin:list": request<[], PluginListEntry[]>().as("listPlugins"),
  "plugin:select-package": request<[kind: "zip" | "folder"], string | null>().as("selectPluginPackage"),
  "plugin:install": request<[sourcePath: string, replace: boolean], PluginOperationResult>()
    .sending((sourcePath: string, replace: boolean = false) => [sourcePath, replace])
    .as("installPlugin"),
  "plugin:set-enabled": request<[pluginId: string, enabled: boolean], PluginOperationResult>().as("setPluginEnabled"),
  "plugin:remove": request<[pluginId: string], PluginOperationResult>().as("removePlugin"),
  "plugin:open-folder": request().as("openPluginsFolder"),
  "plugin:set-view-layout": request<[layout: PluginViewLayout], void>().as("setPluginViewLayout"),
  "plugin:read-page-icon": request<
    [pluginId: string, pageId: string],
    { mime: string; dataBase64: string } | null
  >().as("getPluginPageIcon"),
  "plugin:set-page-placement": request<
    [pluginId: string, pageId: string, preference: PluginPagePreference | null],
    PluginOperationResult
  >().as("setPluginPagePlacement"),
  "plugin:hide-view": request<[pluginId: string, pageId: string, instance?: PluginViewInstance], void>().as(
    "hidePluginView",
  ),
  "plugin:close-view": request<[pluginId: string, pageId: string, instance?: PluginViewInstance], void>().as(
    "closePluginView",
  ),
  "plugin:changed": push().as("onPluginsChanged"),
};
