import type { MessagingPlatform } from "../bots";
import type { AppSettings, AppSettingsUpdate } from "../settings";
import { notice, push, request, synchronous } from "./row";
import type {
  PairingAuditEntry,
  PhoneWork,
  PublicEndpoint,
  RemoteBinding,
  RemoteServiceStatus,
  TunnelAction,
  TunnelAnswers,
} from "./types/remote-access";
import type { SkinInfo, SkinInstallResult } from "./types/skin";

/** Settings, skins, and reaching this desktop from a phone. */
export const settingsMessages = {
  "settings:get": request<[], AppSettings>().as("getSettings"),
  "settings:update": request<[updates: AppSettingsUpdate], AppSettings>().as("updateSettings"),
  "settings:get-system-theme": request<[], boolean>().as("getSystemTheme"),
  "settings:get-auto-launch": request<[], boolean>().as("getAutoLaunch"),
  "settings:set-auto-launch": request<[enabled: boolean], void>().as("setAutoLaunch"),
  "settings:get-kelvo-mode-status": request<[], RemoteServiceStatus>().as("getKelvoModeStatus"),
  "settings:set-kelvo-mode-enabled": request<[enabled: boolean], RemoteServiceStatus>().as("setKelvoModeEnabled"),
  "settings:set-kelvo-mode-port": request<[port: number], RemoteServiceStatus>().as("setKelvoModePort"),
  "settings:set-kelvo-public-endpoint": request<[input: PublicEndpoint | null], RemoteServiceStatus>().as(
    "setKelvoPublicEndpoint",
  ),
  "settings:get-apk-qr": request<[], { url: string; dataUrl: string; fileName: string }>().as("getRiziroApkQr"),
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

  "remote:pairing-qr": request<[], { dataUrl: string; expiresAt: number }>().as("getRemotePairingQr"),
  "remote:pairing-audit": request<[], PairingAuditEntry[]>().as("getRemotePairingAudit"),
  "remote:bindings": request<[], RemoteBinding[]>().as("getRemoteBindings"),
  /** What a phone has set going, and still runs. */
  "remote:started-work": request<[id: string], PhoneWork[]>().as("getPhoneWork"),
  "remote:revoke": request<[id: string, stopsWork?: boolean]>().as("revokeRemoteBinding"),
  "remote:frp": request<[action: TunnelAction, input?: unknown], TunnelAnswers[TunnelAction]>().as("remoteFrp"),
};
