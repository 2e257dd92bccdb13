import type { PluginPageReference } from "@riziro/plugin-api";
import { push, request } from "./row";
import type {
  PluginListEntry,
  PluginOperationResult,
  PluginPagePreference,
  PluginRouting,
  PluginView,
  PluginViewInstance,
  UnreadablePlugin,
} from "./types/plugin";

/** Installed plugins, the places where their pages show, and what these pages say. */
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
  "plugin:list-unreadable": request<[], UnreadablePlugin[]>().as("listUnreadablePlugins"),
  "plugin:select-package": request<[kind: "zip" | "folder"], string | null>().as("selectPluginPackage"),
  "plugin:install": request<[sourcePath: string, replace: boolean], PluginOperationResult>()
    .sending((sourcePath: string, replace: boolean = false) => [sourcePath, replace])
    .as("installPlugin"),
  "plugin:set-enabled": request<[pluginId: string, enabled: boolean], PluginOperationResult>().as("setPluginEnabled"),
  "plugin:remove": request<[pluginId: string], PluginOperationResult>().as("removePlugin"),
  "plugin:open-folder": request<[], void>().as("openPluginsFolder"),
  "plugin:read-page-icon": request<
    [pluginId: string, pageId: string],
    { mime: string; dataBase64: string } | null
  >().as("getPluginPageIcon"),
  "plugin:set-page-placement": request<
    [pluginId: string, pageId: string, preference: PluginPagePreference | null],
    PluginOperationResult
  >().as("setPluginPagePlacement"),
  /** The person has agreed to enter a key for a model, and is led to where they can. */
  "plugin:key-wanted": push().as("onPluginWantsKey"),
  "plugin:changed": push().as("onPluginsChanged"),

  // A frame in a page of ours, which may be one that nobody sees. `pageLoad` is another after each reload of that page.
  "plugin:open-view": request<
    [pluginId: string, pageId: string, instance: PluginViewInstance, pageLoad: string],
    PluginView
  >()
    .from("any-page")
    .as("openPluginView"),
  "plugin:close-view": request<[viewId: string], void>().from("any-page").as("closePluginView"),
  "plugin:page-request": request<
    [viewId: string, name: string, args: readonly unknown[], isAfterClick?: boolean],
    unknown
  >()
    .from("any-page")
    .as("askForPlugin"),
  "plugin:page-push": push<[viewId: string, name: string, payload: readonly unknown[]]>()
    .from("any-page")
    .as("onPluginPagePush"),
  /** The host has ended it. Whoever shows it takes the frame away, and may open another. */
  "plugin:view-ended": push<[viewId: string]>().from("any-page").as("onPluginViewEnded"),
};
