import { notice, push, request, synchronous } from "./row";

export const settingsMessages = {
  "settings:get": request().as("getSettings"),
  "settings:update": request<[updates: unknown]>().as("updateSettings").as("composer.settings.update"),
  "settings:get-system-theme": request().as("getSystemTheme"),
  "settings:get-auto-launch": request().as("getAutoLaunch"),
  "settings:set-auto-launch": request<[enabled: boolean]>().as("setAutoLaunch"),
  "settings:get-kelvo-mode-status": request().as("getKelvoModeStatus"),
  "settings:set-kelvo-mode-enabled": request<[enabled: boolean]>().as("setKelvoModeEnabled"),
  "settings:set-kelvo-mode-port": request<[port: number]>().as("setKelvoModePort"),
  "settings:set-kelvo-public-endpoint": request<[input: unknown]>().as("setKelvoPublicEndpoint"),
  "settings:get-apk-qr": request().as("getRiziroApkQr"),
  "settings:renderer-ready": notice().as("notifyRendererReady"),
  "settings:update-sync": synchronous<[updates: unknown], boolean>().as("updateSettingsSync"),
  "settings:system-theme-changed": push<[payload: unknown]>().as("onSystemThemeChanged"),
  "settings:theme-settings-changed": push<[payload: unknown]>().as("onThemeSettingsChanged"),
  "settings:developer-settings-changed": push<[payload: unknown]>().as("onDeveloperSettingsChanged"),

  "skins:get-list": request().as("getSkins"),
  "skins:get-css": request<[id: string]>().as("getSkinCss"),
  "skins:get-preview": request<[id: string]>().as("getSkinPreview"),
  "skins:select-zip": request().as("selectSkinZip"),
  "skins:select-folder": request().as("selectSkinFolder"),
  "skins:install-zip": request<[path: string, replace: boolean]>()
    .sending((path: string, replace: boolean = false) => [path, replace])
    .as("installSkinZip"),
  "skins:install-folder": request<[path: string, replace: boolean]>()
    .sending((path: string, replace: boolean = false) => [path, replace])
    .as("installSkinFolder"),
  "skins:delete-user": request<[id: string]>().as("deleteUserSkin"),
  "skins:open-user-folder": request().as("openUserSkinsFolder"),
  "skins:open-template-folder": request().as("openSkinTemplateFolder"),
  "skins:refresh": request().as("refreshSkins"),
  "skins:changed": push<[payload: unknown]>().as("onSkinsChanged"),

  "remote:pairing-qr": request().as("getRemotePairingQr"),
  "remote:pairing-audit": request().as("getRemotePairingAudit"),
  "remote:bindings": request().as("getRemoteBindings"),
  "remote:revoke": request<[id: string]>().as("revokeRemoteBinding"),
  "remote:frp": request<[action: unknown, input?: unknown]>().as("remoteFrp"),
};
