import type { MessagingPlatform } from "../bots";
import type { AppSettings, AppSettingsUpdate } from "../settings";
import { notice, push, request, synchronous } from "./row";
import type { SkinInfo, SkinInstallResult } from "./types/skin";

/** Settings and skins. */
export const settingsMessages = {
  "settings:get": request<[], AppSettings>().as("getSettings"),
  "settings:update": request<[updates: AppSettingsUpdate], AppSettings>().as("updateSettings"),
  "settings:get-system-theme": request<[], boolean>().as("getSystemTheme"),
  "settings:get-auto-launch": request<[], boolean>().as("getAutoLaunch"),
  "settings:set-auto-launch": request<[enabled: boolean], void>()
    .as("setAutoLaunch")
    .changing("settings:get-auto-launch"),
  "settings:show-connection": push<[connection: MessagingPlatform | "kelvo"]>().as("onShowConnection"),
  "settings:renderer-ready": notice().as("notifyRendererReady"),
  "settings:update-sync": synchronous<[updates: AppSettingsUpdate], boolean>().as("updateSettingsSync"),
  "settings:system-theme-changed": push<[isDark: boolean]>().as("onSystemThemeChanged"),
  "settings:theme-settings-changed":
    push<[theme: Pick<AppSettings, "themeMode" | "themeStyle" | "interfaceVariant">]>().as("onThemeSettingsChanged"),
  "settings:developer-settings-changed":
    push<[change: Pick<AppSettings, "developerModeEnabled">]>().as("onDeveloperSettingsChanged"),

  "skins:get-list": request<[], SkinInfo[]>().as("getSkins"),
  "skins:get-css": request<[id: string], string | null>().as("getSkinCss"),
  "skins:get-preview": request<[id: string], string | null>().as("getSkinPreview"),
  "skins:select-zip": request<[], string | null>().as("selectSkinZip"),
  "skins:select-folder": request<[], string | null>().as("selectSkinFolder"),
  "skins:install-zip": request<[path: string, replace: boolean], SkinInstallResult>()
    .sending((path: string, replace: boolean = false) => [path, replace])
    .as("installSkinZip"),
  "skins:install-folder": request<[path: string, replace: boolean], SkinInstallResult>()
    .sending((path: string, replace: boolean = false) => [path, replace])
    .as("installSkinFolder"),
  "skins:delete-user": request<[id: string], SkinInstallResult>().as("deleteUserSkin"),
  "skins:open-user-folder": request().as("openUserSkinsFolder"),
  "skins:open-template-folder": request().as("openSkinTemplateFolder"),
  "skins:refresh": request<[], SkinInfo[]>().as("refreshSkins"),
  "skins:changed": push<[change: { deletedId?: string }]>().as("onSkinsChanged"),
};
