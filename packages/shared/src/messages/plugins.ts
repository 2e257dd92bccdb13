import { push, request } from "./row";

export const pluginMessages = {
  "plugin:set-credential": request<[pluginId: string, id: string, secret: string | null]>().as("setPluginCredential"),
  "plugin:authorize": request<[pluginId: string]>().as("authorizePlugin"),
  "plugin:revoke": request<[pluginId: string]>().as("revokePluginPermissions"),
  "plugin:activate":
    request<[pluginId: string, pageId: string, reference?: unknown, placement?: unknown]>().as("activatePluginPage"),
  "plugin:routing-get": request<[key: string]>().as("getPluginRouting"),
  "plugin:routing-set": request<[key: string, pluginId: string | null]>().as("setPluginRouting"),
  "plugin:routing-changed": push<[payload: unknown]>().as("onPluginRoutingChanged"),
  "plugin:list": request().as("listPlugins"),
  "plugin:select-package": request<[kind: "zip" | "folder"]>().as("selectPluginPackage"),
  "plugin:install": request<[sourcePath: string, replace: boolean]>()
    .sending((sourcePath: string, replace: boolean = false) => [sourcePath, replace])
    .as("installPlugin"),
  "plugin:set-enabled": request<[pluginId: string, enabled: boolean]>().as("setPluginEnabled"),
  "plugin:remove": request<[pluginId: string]>().as("removePlugin"),
  "plugin:open-folder": request().as("openPluginsFolder"),
  "plugin:set-view-layout": request<[layout: unknown]>().as("setPluginViewLayout"),
  "plugin:read-page-icon": request<[pluginId: string, pageId: string]>().as("getPluginPageIcon"),
  "plugin:set-page-placement":
    request<[pluginId: string, pageId: string, preference: unknown]>().as("setPluginPagePlacement"),
  "plugin:hide-view": request<[pluginId: string, pageId: string, instance: unknown]>().as("hidePluginView"),
  "plugin:close-view": request<[pluginId: string, pageId: string, instance: unknown]>().as("closePluginView"),
  "plugin:changed": push().as("onPluginsChanged"),
};
